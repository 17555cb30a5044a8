import type { Result } from '@tesselwick/shared/result.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { MessageId, SessionId } from '../ids/store-id.ts'
import type { Rollover, Stop } from '../records/fold/folded-chat.ts'
import { isArriving } from '../records/format/arriving-parts.ts'
import type { PartIds } from '../records/write/current-part.ts'
import type { SessionRow, SettingChange } from '../records/write/session-row.ts'
import { writingChatRecords } from '../records/write/this-chat-records.ts'
import type { SessionMessage, SessionMessageRecord } from '../session-message/message.ts'
import type { SessionMessagePart } from '../session-message/part.ts'
import type { TypedError } from '../typed-error.ts'
import { withChatRecords } from './with-chat-records.ts'

type Written<Value = void> = Promise<Result<Value, TypedError>>

/**
 * All writing to chats goes through here. Reads include a write as soon as the function is called, and it is on disk once the function
 * resolves. Functions return errors instead of throwing.
 */
export type ChatWrites = {
  /**
   * Writes the fields of the row that the session doesn't have yet, and creates the session if necessary, with `startedAs` as its first
   * title.
   */
  saveSession(row: SessionRow, chatId: ChatId, startedAs?: string): Written<SessionRow>
  saveMessage<Message extends SessionMessageRecord>(message: Message, chatId: ChatId): Written<Message>
  /** Every reader sees the message with all of its parts, or none of it. */
  saveMessageWithParts(message: SessionMessage, chatId: ChatId): Written<SessionMessage>
  /** Keeps a part in memory while it is still arriving. Once complete, it is written to disk. */
  savePart<Part extends SessionMessagePart>(part: Part, chatId: ChatId): Written<Part>
  /** Passes the current part to `change` and writes the result. Returns that, or undefined if the chat has no such part. */
  updatePart(
    ids: PartIds & { chatId: ChatId },
    change: (part: SessionMessagePart) => SessionMessagePart,
  ): Written<SessionMessagePart | undefined>
  /** Replaces the list of hosts that the session's browser has visited. */
  sites(chatId: ChatId, sessionId: SessionId, visited: readonly string[]): Written
  setting(chatId: ChatId, sessionId: SessionId, change: SettingChange): Written
  /** Records where the context window was reset. */
  rollover(chatId: ChatId, sessionId: SessionId, rollover: Rollover): Written
  /** `asked` is the time at which somebody asked to stop, if that was earlier. */
  stopped(chatId: ChatId, sessionId: SessionId, by: Stop['by'], asked?: Date): Written
  /** Deletes messages for good. */
  retract(chatId: ChatId, sessionId: SessionId, messageIds: readonly MessageId[]): Written
  /** Resolves once all pending writes to the chat are on disk. */
  landed(chatId: ChatId): Promise<void>
  /** Ends the running turn of a session. Parts that were still arriving are written as cut off. */
  cutOffTurn(chatId: ChatId, sessionId: SessionId): Promise<void>
}

export const ChatWrites: ChatWrites = {
  saveSession: (row, chatId, startedAs) =>
    withChatRecords(chatId, (records) => records.saveSession(chatId, row, startedAs).then(() => row)),
  saveMessage: (message, chatId) => withChatRecords(chatId, (records) => records.appendMessage(chatId, message).then(() => message)),
  saveMessageWithParts: (message, chatId) =>
    withChatRecords(chatId, (records) => records.appendMessageWithParts(chatId, message).then(() => message)),
  savePart: (part, chatId) =>
    withChatRecords(chatId, async (records) => {
      const turn = records.live(chatId, part.metadata.sessionId)
      if (isArriving(part)) turn.setPart(part)
      else await turn.settle(part)
      return part
    }),
  updatePart: ({ chatId, ...ids }, change) => withChatRecords(chatId, (records) => records.updatePart(chatId, ids, change)),
  sites: (chatId, sessionId, visited) => withChatRecords(chatId, (records) => records.sites(chatId, sessionId, visited)),
  setting: (chatId, sessionId, change) => withChatRecords(chatId, (records) => records.setting(chatId, sessionId, change)),
  rollover: (chatId, sessionId, { after, usableTokens, windows }) =>
    withChatRecords(chatId, (records) => records.rollover(chatId, sessionId, after, usableTokens, windows)),
  stopped: (chatId, sessionId, by, asked) => withChatRecords(chatId, (records) => records.stopped(chatId, sessionId, by, asked)),
  retract: (chatId, sessionId, messageIds) => withChatRecords(chatId, (records) => records.retract(chatId, sessionId, messageIds)),
  landed: async (chatId) => writingChatRecords()?.landed(chatId),
  cutOffTurn: async (chatId, sessionId) => writingChatRecords()?.live(chatId, sessionId).clear(),
}
