import type { Result } from '@tesselwick/shared/result.ts'
import type { AskAnswer, AskRecord } from '../agent-tools/asks/ask-record.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { MessageId, SessionId } from '../ids/store-id.ts'
import type { FoldedSession, Stop, WrittenBy } from '../records/fold/folded-chat.ts'
import { historyOf } from '../records/fold/session-history.ts'
import { modelHistoryView } from '../records/views/model-history.ts'
import { transcriptView, type TranscriptOptions } from '../records/views/session-views.ts'
import type { ChatRead } from '../records/write/chat-records.ts'
import { sessionOf, type SessionRow } from '../records/write/session-row.ts'
import type { SessionMessage } from '../session-message/message.ts'
import { TypedError } from '../typed-error.ts'
import { withChatRecords } from './with-chat-records.ts'

type Of = { chatId: ChatId; sessionId: SessionId }
type Read<Value> = Promise<Result<Value, TypedError>>

/**
 * How every part of the app reads chats: all devices' records, with what this process was asked to write
 * and what its running turns hold. A failure is answered, never thrown; a session that the chat lacks
 * reads as empty, except where its row is asked for. What is answered must not be changed in place.
 */
export type ChatReads = {
  /** Fails with `workspace-not-found-error` while the session has not been made. */
  session(of: Of): Read<SessionRow>
  /** The chat's own session, and its tasks' with `includeChildSessions`, in the order in which they began. */
  sessions(of: { chatId: ChatId; includeChildSessions?: boolean }): Read<SessionRow[]>
  /** Every message as stored; a task's history begins with its chat's. Bytes are left as references. */
  history(of: Of): Read<readonly SessionMessage[]>
  /**
   * The history for a request to a model (its canonical id), with the bytes of whatever comes after the
   * last reset of the context window that holds for that model.
   */
  modelHistory(of: Of & { model?: string; inherited?: boolean }): Read<SessionMessage[]>
  /** The messages as readers see them, with the running turn's unless `live` is false. */
  transcript(of: Of & TranscriptOptions): Read<SessionMessage[]>
  /** Which device wrote each message and part of the chat. */
  writers(of: { chatId: ChatId }): Read<WrittenBy>
  /** The last stop, whatever came after it; the row's `stoppedBy` tells whether it still holds. */
  stopped(of: Of): Read<Stop | undefined>
  /** The hosts that the session's browser has been on. */
  sites(of: Of): Read<readonly string[]>
  messageIds(of: Of): Read<MessageId[]>
  asks(of: Of): Read<{ asks: readonly AskRecord[]; answers: readonly AskAnswer[] }>
}

export const ChatReads: ChatReads = {
  session: ({ chatId, sessionId }) =>
    reading(chatId, (read) => {
      const session = sessionIn(read, sessionId)
      if (!session) throw new TypedError.NotFound(`The chat ${chatId} has no session ${sessionId}.`)
      return sessionOf(session)
    }),
  sessions: ({ chatId, includeChildSessions = false }) =>
    reading(chatId, ({ chat }) => chat.sessions.filter(({ parent }) => includeChildSessions || !parent).map(sessionOf)),
  history: ({ chatId, sessionId }) => reading(chatId, ({ chat }) => historyOf(chat, sessionId)),
  modelHistory: ({ chatId, sessionId, ...options }) => reading(chatId, (read) => modelHistoryView(read, sessionId, options)),
  transcript: ({ chatId, sessionId, ...options }) => reading(chatId, (read) => transcriptView(read, sessionId, options)),
  writers: ({ chatId }) => reading(chatId, ({ chat }) => writersOf(chat.sessions)),
  stopped: ({ chatId, sessionId }) => reading(chatId, (read) => sessionIn(read, sessionId)?.stopped),
  sites: ({ chatId, sessionId }) => reading(chatId, (read) => sessionIn(read, sessionId)?.sites ?? []),
  messageIds: ({ chatId, sessionId }) => reading(chatId, (read) => sessionIn(read, sessionId)?.messages.map(({ id }) => id) ?? []),
  asks: ({ chatId, sessionId }) =>
    reading(chatId, (read) => {
      const { answers = [], asks = [] } = sessionIn(read, sessionId) ?? {}
      return { answers, asks }
    }),
}

const reading = <Value>(chatId: ChatId, body: (read: ChatRead) => Promise<Value> | Value) =>
  withChatRecords(chatId, (records) => records.read(chatId).then(body))

const sessionIn = ({ chat }: ChatRead, id: SessionId) => chat.sessions.find((session) => session.id === id)

/** No id is used twice, so the first session that knows it tells. */
function writersOf(sessions: readonly FoldedSession[]): WrittenBy {
  return {
    get(id) {
      for (const { writtenBy } of sessions) {
        const device = writtenBy.get(id)
        if (device) return device
      }
      return undefined
    },
  }
}
