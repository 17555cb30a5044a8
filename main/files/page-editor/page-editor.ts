import { readWhole } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { isUtf8 } from 'node:buffer'
import { lstat } from 'node:fs/promises'
import path from 'node:path'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { Partition, RunningGuestScript } from '@tesselwick/desktop/types/partitions.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { createPublisher } from '@tesselwick/shared/publisher.ts'
import type { z } from 'zod'
import { startScript } from '../../../page-editor/guest/start.ts'
import { withoutPageEditParam } from '../../../src/shared/browser/page-edit-address.ts'
import { osOf } from '../../../src/shared/os-conventions.ts'
import {
  EditorAskSchema,
  EditorMessageSchema,
  PAGE_EDITOR_BOOT_CHANNEL,
  PictureAskSchema,
  THE_EDITOR_IS_NOT_BUILT,
  type EditorMessage,
  type PageEditorBoot,
} from '../../../src/shared/page-editor/messages.ts'
import type { BoundGuest } from '../../guests/guest-binders.ts'
import { guests } from '../../guests/registry.ts'
import { MAX_EDITABLE_CHARS } from '../../../src/shared/text-edits.ts'
import { loadPage } from '../loaded-pages.ts'
import { isDroppedPage } from '../local-pages.ts'
import { readFileBytes, mayWrite, reach, TextFileError, versionOf, type TextServices } from '../text/text-files.ts'
import { editAddress, isPageEditAddress, pageEdits, showsFile, type PageEdit } from '../../guests/page-edits.ts'
import { replacePage } from './replace-page.ts'

type PageEditorServices = {
  text: () => TextServices
  /** Puts a picture into a folder and returns its path. */
  addPicture: (picture: { folder: string; name: string; content: Uint8Array }) => Promise<{ path: string }>
  /** Reads the editor's built script. */
  readBundle: () => Promise<string>
  logger: Logger
}
type PictureAsk = z.infer<typeof PictureAskSchema>
type LoadInput = {
  path: string
  /** Where the file was when its page was loaded, if it has moved since. */
  shownAt?: string
  text?: string
  state?: unknown
  /** When the editor took over. What the person did in the page since then is passed to the editor. */
  since?: number
}
/** A message from the editor in a page to its window. */
type EditorNews = { guest: Guest; generation: number; message: EditorMessage }

/** Why a page cannot be edited, in words for the person. */
export class PageEditError extends Error {
  override readonly name = 'PageEditError'
}
const ARRIVES_WITHIN_MS = 3000
const TOO_LARGE = 'This page is too large to edit here'

export type PageEditor = ReturnType<typeof createPageEditor>

/** Turns the page of a file into an editor of that file, and back. */
export function createPageEditor({ addPicture, logger, readBundle, text: textServices }: PageEditorServices) {
  let generations = 0
  let script: RunningGuestScript | undefined
  const news = createPublisher<{ message: EditorNews }>((error) => logger.error('a window could not hear the page editor', error))

  /** The running edit of a page. Undefined unless the calling frame is the page being edited. */
  const editOf = (guest: Guest, isMain: boolean) => {
    const edit = pageEdits.of(guest)
    return isMain && edit && sameDocument(guests.documentOf(guest.targetId), edit.url) ? edit : undefined
  }
  const tell = (guest: Guest, value: unknown) => script?.send(guest, value, { id: guest.targetId, isMain: true })

  /** Answers a page that asks whether it is being edited. */
  async function answerBoot(guest: Guest, isMain: boolean) {
    const asked = editOf(guest, isMain)
    if (!asked) return
    const bundle = await readBundle().catch((error: unknown) => {
      logger.error('the page editor could not be read', error)
      return undefined
    })
    const isAlone = await isDroppedPage(asked.path, textServices())
    const edit = editOf(guest, isMain)
    if (edit?.generation !== asked.generation) return
    if (bundle === undefined) {
      tell(guest, { error: THE_EDITOR_IS_NOT_BUILT })
      return news.publish('message', {
        guest,
        generation: edit.generation,
        message: { type: 'failed', reason: THE_EDITOR_IS_NOT_BUILT },
      })
    }
    const { src, state, typed, version } = edit
    const boot: PageEditorBoot = {
      bundle,
      isAlone,
      name: path.basename(edit.path),
      os: osOf(process.platform),
      src,
      state,
      typed,
      version,
    }
    return tell(guest, boot)
  }

  /** Puts a picture beside its page, unless it is already there. */
  async function placePicture(guest: Guest, { generation, path: page }: PageEdit, id: number, asked: PictureAsk) {
    const picture = { folder: path.dirname(page), name: asked.name, content: Buffer.from(asked.content, 'base64') }
    const placed = await ((await isThere(picture)) ? Promise.resolve({ path: picture.name }) : addPicture(picture)).then(
      ({ path: at }) => ({ result: { src: encodeURIComponent(path.basename(at)) } }),
      (error: unknown) => {
        logger.warn('a picture could not be put beside its page', error)
        return { error: messageOf(error) }
      },
    )
    if (pageEdits.of(guest)?.generation === generation) tell(guest, { type: 'answer', id, ...placed })
  }

  type Start = Pick<PageEdit, 'path' | 'src' | 'state' | 'version'>
  async function replaceForEditing(guest: Guest, held: Start, editedSince?: number): Promise<number> {
    const generation = ++generations
    const before = guests.documentOf(guest.targetId)
    const url = editAddress(guest.state().address, fileUrlOf(held.path))
    pageEdits.begin(guest, { ...held, generation, url, before, typed: [] })
    // The page then reports the edits that nobody was there to receive before.
    tell(guest, { isReplaced: true, editedSince })
    try {
      await replacePage(guest, url)
    } catch (error) {
      if (pageEdits.of(guest)?.generation === generation) pageEdits.end(guest)
      throw error
    }
    return generation
  }

  return {
    news,

    /** Makes the pages of a session ask here whether they are being edited. Call it before others that answer for files. */
    servePageEditorBoot(session: Pick<Partition, 'beforeRequest' | 'guestScript'>): void {
      session.beforeRequest(
        async (request) => {
          const edit = pageEdits.of(request.guest)
          if (!edit || !sameDocument(request.address, edit.url)) return 'pass'
          await loadPage(request, textServices())
          const headers = [
            { name: 'content-type', value: 'text/html; charset=utf-8' },
            { name: 'cache-control', value: 'no-store' },
          ]
          return { answer: { status: 200, headers, body: await pageEdits.stamped(edit) } }
        },
        { kinds: ['mainFrame'], schemes: ['file:'] },
      )
      script = session.guestScript({ source: startScript() })
      script.onMessage(({ frame, guest, value }) => {
        if (Array.isArray(value)) return void (value[0] === PAGE_EDITOR_BOOT_CHANNEL && answerBoot(guest, frame.isMain))
        const message = EditorMessageSchema.safeParse(value).data
        if (message?.type === 'typed') {
          const next = pageEdits.of(guest)
          const from = guests.documentOf(guest.targetId)
          if (frame.isMain && from !== undefined && next?.before === from) pageEdits.typed(guest, message.words)
          return
        }
        const edit = editOf(guest, frame.isMain)
        if (!edit || !message) return
        if (message.type === 'request') {
          const picture = PictureAskSchema.safeParse(message.request).data
          if (picture) return void placePicture(guest, edit, message.id, picture)
        }
        const held = message.type === 'request' ? EditorAskSchema.safeParse(message.request).data : message
        if (held && 'text' in held) pageEdits.keep(guest, held)
        news.publish('message', { guest, generation: edit.generation, message })
      })
    },

    async loadEditablePage(guest: Guest, { path: file, shownAt = file, since, state = null, text }: LoadInput): Promise<number> {
      const isShown = () => showsFile(guests.documentOf(guest.targetId), pageEdits.of(guest), shownAt)
      const checkShown = () => {
        if (!isShown()) throw new PageEditError('That page is not showing this file')
      }
      if (!isShown()) await arrival(guest, isShown)
      checkShown()
      const at = await reach(file, textServices())
      const bytes = await readFileBytes(at).catch((error: unknown) => {
        throw error instanceof TextFileError && error.code === 'TOO_LARGE' ? new PageEditError(TOO_LARGE) : error
      })
      // If the person has already edited the page, the editor keeps their text whatever happened to the file.
      if (text === undefined && !(await mayWrite(at)))
        throw new PageEditError('You can read this page, but you don’t have permission to change it')
      if (!isUtf8(bytes))
        throw new PageEditError('This page is not UTF-8 text, so editing it here would change characters it does not touch')
      // The tab may show another page by now.
      checkShown()
      const onDisk = new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes)
      if (onDisk.length > MAX_EDITABLE_CHARS) throw new PageEditError(TOO_LARGE)
      return replaceForEditing(guest, { path: file, src: text ?? onDisk, state, version: versionOf(onDisk) }, since)
    },

    /** Ignores a stop that was meant for an earlier load. */
    async stopEditingPage(guest: Guest, generation: number): Promise<void> {
      if (pageEdits.of(guest)?.generation !== generation) return
      pageEdits.end(guest)
      const { address } = guest.state()
      if (isPageEditAddress(address)) await replacePage(guest, withoutPageEditParam(address)).catch(() => {}) // The page has navigated elsewhere.
    },

    /** Sends a message to the editor, unless the page has been loaded again since. */
    tellEditor(guest: Guest, generation: number, message: EditorMessage): void {
      if (pageEdits.of(guest)?.generation === generation) tell(guest, message)
    },

    /** Ends an edit when its page is left, and makes sure that Back never leads to an outdated copy. */
    followPageEdits({ entry, guest }: Pick<BoundGuest, 'entry' | 'guest'>): void {
      entry.disposers.add(() => pageEdits.end(guest))
      guest.on('navigated', ({ address, isWithinPage }) => {
        const edit = pageEdits.of(guest)
        if (edit && sameDocument(address, edit.url)) return
        if (edit && !isWithinPage) pageEdits.end(guest)
        if (isWithinPage || !isPageEditAddress(address)) return
        setImmediate(() => {
          if (guest.state().address === address && !pageEdits.of(guest)) replacePage(guest, withoutPageEditParam(address)).catch(() => {}) // The page has navigated elsewhere.
        })
      })
    },
  }
}

/** Waits for a page that is still on its way: the person may have opened its file only a moment ago. */
async function arrival(guest: Guest, isThere: () => boolean): Promise<void> {
  const arrived = Promise.withResolvers<void>()
  const stop = guest.on('document', () => isThere() && arrived.resolve())
  await withinTimeout(arrived.promise, ARRIVES_WITHIN_MS)
  stop()
}

async function isThere({ content, folder, name }: { folder: string; name: string; content: Uint8Array }): Promise<boolean> {
  if (path.basename(name) !== name) return false
  const file = path.join(folder, name)
  try {
    const found = await lstat(file)
    return found.isFile() && found.size === content.length && (await readWhole(file)).equals(content)
  } catch {
    return false // The file doesn't exist or can't be read.
  }
}

const sameDocument = (one: string | undefined, other: string) => one?.replace(/#.*/s, '') === other.replace(/#.*/s, '')
