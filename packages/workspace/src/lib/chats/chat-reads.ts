import type { Result } from '@tesselwick/shared/result.ts'
import type { AskAnswer, AskRecord } from '../agent-tools/asks/ask-record.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { MessageId, SessionId } from '../ids/store-id.ts'
import type { FoldedSession, Stop, WrittenBy } from '../records/fold/folded-chat.ts'
import { historyOf } from '../records/fold/session-history.ts'
import { modelHistoryView } from '../records/views/model-history.ts'
import { transcriptView, type TranscriptOptions } from '../records/views/session-views.ts'
import { unattendedSteps, type UnattendedSteps } from '../records/views/unattended-steps.ts'
import type { ChatRead } from '../records/write/chat-records.ts'
import { sessionOf, type SessionRow } from '../records/write/session-row.ts'
import type { SessionMessage } from '../session-message/message.ts'
import { TypedError } from '../typed-error.ts'
import { withChatRecords } from './with-chat-records.ts'

type Of = { chatId: ChatId; sessionId: SessionId }
type Read<Value> = Promise<Result<Value, TypedError>>

/**
 * All reading of chats goes through here. Results combine the records of all devices with writes that are still under way and with running
 * turns. Functions return errors instead of throwing. A session that doesn't exist reads as empty, except in `session`. Never modify what
 * these functions return.
 */
export type ChatReads = {
  /** Fails with `workspace-not-found-error` if the session doesn't exist yet. */
  session(of: Of): Read<SessionRow>
  /** The chat's own session, and with `includeChildSessions` those of its tasks, the oldest first. */
  sessions(of: { chatId: ChatId; includeChildSessions?: boolean }): Read<SessionRow[]>
  /** All messages as stored. A task's history begins with that of its chat. Files are references without their bytes. */
  history(of: Of): Read<readonly SessionMessage[]>
  /**
   * The history to send to a model, given by its canonical id. Includes the bytes of files that came after the model's context window was
   * last reset.
   */
  modelHistory(of: Of & { model?: string; inherited?: boolean }): Read<SessionMessage[]>
  /** The messages to show to people, including the running turn unless `live` is false. */
  transcript(of: Of & TranscriptOptions): Read<SessionMessage[]>
  /** Which device wrote each message and part of the chat. */
  writers(of: { chatId: ChatId }): Read<WrittenBy>
  /**
   * The last time that the session was stopped, even if it has continued since. `stoppedBy` in the session's row says whether it is still
   * stopped.
   */
  stopped(of: Of): Read<Stop | undefined>
  /** The hosts that the session's browser has visited. */
  sites(of: Of): Read<readonly string[]>
  messageIds(of: Of): Read<MessageId[]>
  unattendedSteps(of: Of): Read<UnattendedSteps>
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
  unattendedSteps: ({ chatId, sessionId }) => reading(chatId, ({ chat }) => unattendedSteps(chat, sessionId)),
  asks: ({ chatId, sessionId }) =>
    reading(chatId, (read) => {
      const { answers = [], asks = [] } = sessionIn(read, sessionId) ?? {}
      return { answers, asks }
    }),
}

const reading = <Value>(chatId: ChatId, body: (read: ChatRead) => Promise<Value> | Value) =>
  withChatRecords(chatId, (records) => records.read(chatId).then(body))

const sessionIn = ({ chat }: ChatRead, id: SessionId) => chat.sessions.find((session) => session.id === id)

/** Ids are unique, so the first session that has one is the right one. */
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
