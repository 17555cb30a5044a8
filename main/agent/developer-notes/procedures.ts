/*
 * Serves the developer notes of a session: a live list, and the body of a single note on request.
 * For the list, a `record.changed` event that concerns the session sets off a read, which
 * `atMostEvery` spaces out and `createNotesReading` carries out.
 */
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DeveloperNote } from '@tesselwick/workspace/lib/transcript/developer-notes.ts'
import { z } from 'zod'
import { distinct, liveRead, type Subscribe } from '../../base/live-read.ts'
import { workspacePreferences } from '../../base/preferences.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { atMostEvery } from '../session/at-most-every.ts'
import { createNotesReading, readNoteBody } from './read-notes.ts'

/** A reply announces changes every few words, so limit how often they are read. */
const READ_EVERY_MS = 500

const ofSession = z.object({ id: ChatIdSchema, sessionId: StoreId.SessionSchema })
const isDeveloper = () => workspacePreferences().get('developerMode')

/** What a session's model was told along the way, below `workspace.message`. Empty without developer mode. */
export const notesOfSessions = {
  developerNoteBody: procedure
    .input(ofSession.extend({ note: StoreId.PartSchema }))
    .handler(({ input: { id, note, sessionId } }) => (isDeveloper() ? readNoteBody({ chatId: id, note, sessionId }) : null)),
  live: {
    developerNotes: procedure
      .input(ofSession)
      .handler(({ input: { id, sessionId }, signal }): AsyncGenerator<DeveloperNote[], void, void> => {
        const changes: Subscribe = (onChange) =>
          publisher.subscribe('record.changed', ({ id: chat, kind, message }) => {
            // An 'agent' event counts for the whole chat. Any other kind counts only if its
            // message belongs to this session, so an event without a message is passed over.
            if (chat === id && (kind === 'agent' || message?.sessionId === sessionId)) onChange()
          })
        // Created once per subscription and not inside `read`, because it holds the caches that
        // later reads build on.
        const notes = createNotesReading({ chatId: id, sessionId })
        // Checked at each read, so an open list turns empty at the next read after the mode is
        // switched off.
        const read = async () => (isDeveloper() ? notes() : [])
        return distinct(liveRead({ changes: [changes], read: atMostEvery(READ_EVERY_MS, read, signal), signal }))
      }),
  },
}
