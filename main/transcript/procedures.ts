import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { lastTurnsOf } from '@tesselwick/workspace/lib/transcript/feed.ts'
import { z } from 'zod'
import { distinct, liveRead, type Subscribe } from '../base/live-read.ts'
import { procedure, toProcedureError } from '../base/procedures.ts'
import { publisher } from '../base/publisher.ts'
import { transcriptFeed } from './live-feed.ts'
import { readForWindows, type TranscriptReads } from './transcript-reads.ts'
import { searchTurns } from './turn-search.ts'

const ofSession = z.object({ id: ChatIdSchema, sessionId: StoreId.SessionSchema })
const ofMessage = ofSession.extend({ messageId: StoreId.MessageSchema })

/** The procedures of this room, below `workspace.message`. */
export const createMessageProcedures = (reads: TranscriptReads) => ({
  /** A session's stored messages. */
  list: procedure.input(ofSession).handler(async ({ errors, input: { id, sessionId } }) => {
    const read = await reads.transcript({ chatId: id, sessionId })
    if (!read.ok) throw toProcedureError(read.error, errors)
    return read.value
  }),
  /** The turns before the first message that a window has. With `through`, the page reaches back to that message. */
  older: procedure
    .input(ofSession.extend({ before: StoreId.MessageSchema, through: z.string().optional() }))
    .handler(async ({ errors, input: { id, sessionId, ...page } }) => {
      const read = await readForWindows(reads, { chatId: id, sessionId }, page)
      if (!read.ok) throw toProcedureError(read.error, errors)
      return lastTurnsOf(read.value.messages, { ...page, writtenOn: read.value.writtenOn })
    }),
  /** Finds the turns that contain the given words, oldest first. Needed because a window has only the last turns. */
  search: procedure.input(ofSession.extend({ query: z.string() })).handler(async ({ errors, input: { id, query, sessionId }, signal }) => {
    const read = await reads.transcript({ chatId: id, sessionId })
    if (!read.ok) throw toProcedureError(read.error, errors)
    return searchTurns(read.value, { query, sessionId, signal })
  }),
  live: {
    feed: procedure.input(ofSession).handler(async function* ({ errors, input: { id, sessionId }, signal }) {
      try {
        yield* transcriptFeed({ chatId: id, sessionId }, reads, signal)
      } catch (error) {
        throw toProcedureError(error, errors)
      }
    }),
    /** One stored message with the complete inputs and results of its calls. */
    whole: procedure.input(ofMessage).handler(async function* ({ errors, input: { id, messageId, sessionId }, signal }) {
      const changes: Subscribe = (onChange) =>
        publisher.subscribe('record.changed', (change) => change.id === id && change.message?.id === messageId && onChange())
      const read = async () => {
        const found = await reads.transcript({ bytes: true, chatId: id, only: new Set([messageId]), sessionId })
        if (!found.ok) throw toProcedureError(found.error, errors)
        const [message] = found.value
        if (!message) throw errors.NOT_FOUND({ message: 'The message is no longer in the chat' })
        return message
      }
      yield* distinct(liveRead({ changes: [changes], read, signal }))
    }),
  },
})
