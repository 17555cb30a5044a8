import type { Result } from '@tesselwick/shared/result.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { MessageId, SessionId } from '../ids/store-id.ts'
import type { Stop } from '../records/fold/folded-chat.ts'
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
 * How every part of the app writes into chats. Later reads see a write from the moment of the call; it
 * is on the disk once the answer comes. A failure is answered, never thrown.
 */
export type ChatWrites = {
  /** Writes what the row has that the session lacks, and begins the session when there is none; `startedAs` is then its first title. */
  saveSession(row: SessionRow, chatId: ChatId, startedAs?: string): Written<SessionRow>
  saveMessage<Message extends SessionMessageRecord>(message: Message, chatId: ChatId): Written<Message>
  /** Every reader sees the message with all of its parts, or none of it. */
  saveMessageWithParts(message: SessionMessage, chatId: ChatId): Written<SessionMessage>
  /** A part that is still arriving is held with the running turn; any other is written and leaves the turn. */
  savePart<Part extends SessionMessagePart>(part: Part, chatId: ChatId): Written<Part>
  /** `change` is handed the part as it now stands. Answers what it made of it, or nothing when the chat has no such part. */
  updatePart(
    ids: PartIds & { chatId: ChatId },
    change: (part: SessionMessagePart) => SessionMessagePart,
  ): Written<SessionMessagePart | undefined>
  /** All hosts that the session's browser has been on. */
  sites(chatId: ChatId, sessionId: SessionId, visited: readonly string[]): Written
  setting(chatId: ChatId, sessionId: SessionId, change: SettingChange): Written
  /** `asked` is when the stop was asked for, where that was before now. */
  stopped(chatId: ChatId, sessionId: SessionId, by: Stop['by'], asked?: Date): Written
  /** Takes messages out for good. */
  retract(chatId: ChatId, sessionId: SessionId, messageIds: readonly MessageId[]): Written
  /** Resolves once the chat's writes under way have landed. */
  landed(chatId: ChatId): Promise<void>
  /** Ends the session's running turn; what was still arriving is written as cut off. */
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
  stopped: (chatId, sessionId, by, asked) => withChatRecords(chatId, (records) => records.stopped(chatId, sessionId, by, asked)),
  retract: (chatId, sessionId, messageIds) => withChatRecords(chatId, (records) => records.retract(chatId, sessionId, messageIds)),
  landed: async (chatId) => writingChatRecords()?.landed(chatId),
  cutOffTurn: async (chatId, sessionId) => writingChatRecords()?.live(chatId, sessionId).clear(),
}
