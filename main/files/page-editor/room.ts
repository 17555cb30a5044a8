/*
 * Lets a window open one of its pages for editing, send messages to the editor in that page and
 * hear back from it. The procedures share a single editor, made when the room is built, and look
 * up the page by the caller's window and the target id. `loadEditablePage` comes first: it returns
 * a generation, which the caller hands back with `stopEditingPage` and `tell` and finds on the
 * messages it receives. The two hooks at the end connect the same editor to pages and sessions.
 */
import { fileURLToPath } from 'node:url'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { z } from 'zod'
import { logger } from '../../base/logger.ts'
import { procedure } from '../../base/procedures.ts'
import { EditorMessageSchema } from '../../../src/shared/page-editor/messages.ts'
import { readFile } from '../../base/files/own-data.ts'
import { guests } from '../../guests/registry.ts'
import type { Room } from '../../room.ts'
import { thisDisk } from '../disk/disk.ts'
import { createLeftovers, type LeftoversStore } from '../finder-placing/leftovers.ts'
import { folderServices } from '../folders/services.ts'
import { addFile } from '../text/add-file.ts'
import type { ViewRule } from '../view-rule.ts'
import { createPageEditor, PageEditError } from './page-editor.ts'

const BUNDLE = fileURLToPath(new URL('../../../page-editor/guest/editor/start-editor.ts?script', import.meta.url))

const ofPage = z.object({ targetId: z.string() })
const ofEdit = ofPage.extend({ generation: z.number() })
const loading = procedure.errors({ CANNOT_EDIT: { message: 'This page can’t be edited' } })

/** Lets people edit files in their own page. This room must come before those that serve pages' files. */
export function pageEditorRoom({ leftovers, viewRule }: { leftovers: LeftoversStore; viewRule: () => ViewRule }) {
  // A function, so that the editor and each added picture get services built when they are needed.
  const text = () => folderServices({ disk: thisDisk, viewRule })
  const editor = createPageEditor({
    addPicture: (picture) => addFile(picture, { ...text(), leftovers: createLeftovers(leftovers) }),
    logger: logger.scope('page-editor'),
    // The bundle is read when the editor asks for it, not when the room is built.
    readBundle: () => readFile(BUNDLE, 'utf8'),
    text,
  })
  /** The page in a tab of the calling window. */
  const guestIn = (windowId: string | undefined, targetId: string) =>
    guests.records().find(({ entry }) => entry.targetId === targetId && entry.hostId === windowId && !entry.closing)?.contents

  return {
    procedures: {
      pageEditor: {
        loadEditablePage: loading
          .input(
            ofPage.extend({
              path: z.string(),
              shownAt: z.string().optional(),
              since: z.number().optional(),
              text: z.string().optional(),
              state: z.unknown().optional(),
            }),
          )
          .handler(async ({ context, errors, input: { targetId, ...input } }) => {
            // The lookup matches target and window and skips closing pages, so an id from another
            // window counts as not open.
            const guest = guestIn(context.webContentsId, targetId)
            if (!guest) throw errors.CANNOT_EDIT({ message: 'That page is not open' })
            try {
              return { generation: await editor.loadEditablePage(guest, input) }
            } catch (error) {
              // A `PageEditError` carries its own wording for the person. Other errors also keep
              // their cause.
              if (error instanceof PageEditError) throw errors.CANNOT_EDIT({ message: error.message })
              throw errors.CANNOT_EDIT({ message: messageOf(error), cause: error })
            }
          }),
        stopEditingPage: procedure.input(ofEdit).handler(async ({ context, input }) => {
          const guest = guestIn(context.webContentsId, input.targetId)
          // Without a guest this ends quietly: a page that has closed needs no stopping.
          if (guest) await editor.stopEditingPage(guest, input.generation)
        }),
        tell: procedure.input(ofEdit.extend({ message: EditorMessageSchema })).handler(({ context, input }) => {
          const guest = guestIn(context.webContentsId, input.targetId)
          if (guest) editor.tellEditor(guest, input.generation, input.message)
        }),
        events: {
          messages: procedure.input(ofPage).handler(async function* ({ context, input, signal = new AbortController().signal }) {
            // Looked up anew for each message, because the contents behind a target can change
            // while the subscription lasts.
            const now = () => guestIn(context.webContentsId, input.targetId)
            // A page that closes may still send its last messages.
            let page = now()
            for await (const { generation, guest, message } of editor.news.subscribe('message', signal)) {
              // Once the page is closing, `now()` finds nothing and the last known guest stays, so
              // its final messages still pass.
              page = now() ?? page
              // The news covers all pages of the editor, so those of other guests are dropped
              // here.
              if (guest === page) yield { generation, message }
            }
          }),
        },
      },
    },
    eachPage: [(bound) => editor.followPageEdits(bound)],
    pageSession: (session) => editor.servePageEditorBoot(session),
  } satisfies Room
}
