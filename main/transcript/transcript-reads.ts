import { ok, type Result } from '@tesselwick/shared/result.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { placeOfPage, type PageAsked, type WrittenOnByMessage } from '@tesselwick/workspace/lib/transcript/feed.ts'

export type SessionOfChat = { chatId: ChatId; sessionId: SessionId }

/** What this room reads of chats. It is handed in, so that it knows neither the records nor what is kept beside them. */
export type TranscriptReads = {
  /**
   * A session's messages in their order, with the parts that a running turn still holds in memory. `only`
   * narrows it to these messages, `bytes` brings the contents of what calls returned.
   */
  transcript(of: SessionOfChat & { bytes?: boolean; only?: ReadonlySet<MessageId> }): Promise<Result<SessionMessage[]>>
  /** Leaves out kept copies of files that are not on this computer. */
  withCopiesHere(messages: SessionMessage[]): SessionMessage[] | Promise<SessionMessage[]>
  /** Numbers the versions of files that have none yet. */
  withVersionNumbers(chatId: ChatId, messages: SessionMessage[]): SessionMessage[] | Promise<SessionMessage[]>
  /** On which computer each of the person's messages was written, as far as it is known. */
  writtenOnFor(chatId: ChatId, messages: readonly SessionMessage[]): Promise<WrittenOnByMessage>
  /** Watches for what other computers write into the chat until the answered function is called. */
  attendChatArrivals(chatId: ChatId): () => void
}

type SessionForWindows = { messages: SessionMessage[]; writtenOn: WrittenOnByMessage }

/** A session with all that windows are told of one page of it, or `only` some of its messages. */
export async function readForWindows(
  reads: TranscriptReads,
  { chatId, sessionId }: SessionOfChat,
  { only, ...page }: PageAsked & { only?: ReadonlySet<MessageId> } = {},
): Promise<Result<SessionForWindows>> {
  const read = await reads.transcript({ chatId, sessionId, ...(only && { only }) })
  if (!read.ok) return read
  const messages = await reads.withVersionNumbers(chatId, await reads.withCopiesHere(read.value))
  const { end, start } = only ? { start: 0, end: messages.length } : placeOfPage(messages, page)
  return ok({ messages, writtenOn: await reads.writtenOnFor(chatId, messages.slice(start, end)) })
}
