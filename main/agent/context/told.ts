import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DataPartName } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'

// What a session was last told of a subject is kept nowhere by itself. It is what its history began with, and every
// note since laid over that: so it goes with the history to tasks, branches and other computers.

/** The notes of some kinds in a session's messages, oldest first; with `after`, only of the messages behind that one. */
export function partsAfter<Name extends DataPartName>(
  messages: readonly SessionMessage[],
  names: readonly Name[],
  after?: MessageId,
): DataPart<Name>[] {
  const types = new Set<string>(names.map((name) => `data-${name}`))
  return messages.flatMap(({ id, parts }) =>
    after === undefined || id > after ? (parts.filter(({ type }) => types.has(type)) as DataPart<Name>[]) : [],
  )
}

/** A record with another laid over it; null takes an entry out. */
export function laidOver<Value>(
  record: Readonly<Record<string, Value>>,
  changes: Readonly<Record<string, Value | null>>,
): Record<string, Value> {
  const entries = new Map(Object.entries(record))
  for (const [key, value] of Object.entries(changes)) {
    if (value === null) entries.delete(key)
    else entries.set(key, value)
  }
  return Object.fromEntries(entries)
}

/** The message after which the window was last cut. A task that is only being made begins with its chat's. */
export async function lastCutOf({ chatId, sessionId }: OfSession): Promise<MessageId | undefined> {
  const [own, chats] = [await ChatReads.session({ chatId, sessionId }), sessionOfChat(chatId)]
  const session = own.ok || !chats ? own : await ChatReads.session({ chatId, sessionId: chats })
  return session.ok ? session.value.rolledOverAfterMessageId : undefined
}
