import { constants, existsSync } from 'node:fs'
import { access } from 'node:fs/promises'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DataPartName } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'

// What a session was last told about a subject isn't stored separately. It is computed from the start of the history and every later note.
// So it stays correct in tasks, branches and on other computers, which share that history.

/** Returns the notes of certain kinds in a session's messages, oldest first. With `after`, only those of later messages. */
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

/**
 * Whether an empty folder of the workspace is really empty or missing. If it can't be read, or the whole workspace is away, the agent keeps what
 * it was told of it.
 */
export const isReallyEmpty = (folder: string): Promise<boolean> =>
  access(folder, constants.R_OK | constants.X_OK).then(
    () => true,
    (error: unknown) => codeOf(error) === 'ENOENT' && existsSync(workspaceLayout(getWorkspaceConfig().rootDir).dataDir),
  )

/** Merges changes into a record. Null removes an entry. */
export function mergeChanges<Value>(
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

/** Returns the message after which the window was last cut. A task that is just being created uses its chat's. */
export async function lastCutOf({ chatId, sessionId }: OfSession): Promise<MessageId | undefined> {
  const [own, chats] = [await ChatReads.session({ chatId, sessionId }), sessionOfChat(chatId)]
  const session = own.ok || !chats ? own : await ChatReads.session({ chatId, sessionId: chats })
  return session.ok ? session.value.rolledOverAfterMessageId : undefined
}
