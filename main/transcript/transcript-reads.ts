import { ok, type Result } from '@tesselwick/shared/result.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { placeOfPage, type PageAsked, type WrittenOnByMessage } from '@tesselwick/workspace/lib/transcript/feed.ts'

export type SessionOfChat = { chatId: ChatId; sessionId: SessionId }

/** How this room reads chats. It is passed in, so that the room needn't know how they are stored. */
export type TranscriptReads = {
  /**
   * Returns a session's messages in order, including parts of a running turn that are still in memory. `only` limits it to these messages,
   * and `bytes` includes the contents of what calls returned.
   */
  transcript(of: SessionOfChat & { bytes?: boolean; only?: ReadonlySet<MessageId> }): Promise<Result<SessionMessage[]>>
  /** Removes saved copies of files that aren't on this computer. */
  withCopiesHere(messages: SessionMessage[]): SessionMessage[] | Promise<SessionMessage[]>
  /** Gives numbers to versions of files that have none yet. */
  withVersionNumbers(chatId: ChatId, messages: SessionMessage[]): SessionMessage[] | Promise<SessionMessage[]>
  /** Returns on which computer each of the person's messages was written, if known. */
  writtenOnFor(chatId: ChatId, messages: readonly SessionMessage[]): Promise<WrittenOnByMessage>
  /** Watches for what other computers write into the chat, until the returned function is called. */
  attendChatArrivals(chatId: ChatId): () => void
}

type SessionForWindows = { messages: SessionMessage[]; writtenOn: WrittenOnByMessage }

/** Reads one page of a session, or `only` some of its messages, with everything that windows are told about it. */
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
