import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { stripDictatedMarks } from '@tesselwick/shared/prompt-text/dictated.ts'
import { nameSkills } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionRow } from '@tesselwick/workspace/lib/records/write/session-row.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import type { Stopper } from '@tesselwick/workspace/lib/topics.ts'
import { taskOf, type Task } from './child-tasks.ts'

/**
 * Adds a task to a chat under the next free handle. `prepare` runs once the handle is known and before anything is written. If it fails, no
 * task is created.
 */
export function addChildTask(
  chatId: ChatId,
  fields: Omit<SessionRow, 'handle' | 'parentId'>,
  prepare: (handle: string) => Promise<void> = async () => {},
): Promise<Task> {
  return inTurn(`task start ${chatId}`, async () => {
    const parentId = sessionOfChat(chatId)
    if (!parentId) throw new Error(`${chatId} is not a chat.`)
    // Don't use the list of tasks here: it is empty if the chat can't be read.
    const sessions = unwrap(await ChatReads.sessions({ chatId, includeChildSessions: true }))
    const numbers = sessions.map(({ handle = '', parentId: parent }) =>
      parent === parentId && /^t\d+$/.test(handle) ? Number(handle.slice(1)) : 0,
    )
    const handle = `t${Math.max(0, ...numbers) + 1}`
    await prepare(handle)
    return taskOf(chatId, unwrap(await ChatWrites.saveSession({ ...fields, handle, parentId }, chatId)))
  })
}

/** Records who stopped a task's last turn, and when. Work that the task was given later cancels the stop. */
export async function touchTask({
  at,
  by,
  chatId,
  sessionId,
}: {
  chatId: ChatId
  sessionId: SessionId
  by: Stopper
  at: Date
}): Promise<void> {
  unwrap(await ChatWrites.stopped(chatId, sessionId, by, at))
}

const MAX_CHARS = 60

/** Returns a title for a task without one: the beginning of its assignment. */
export function defaultTaskName(from: SessionMessage | string): string {
  const written = typeof from === 'string' ? from : textForMessage(from)
  const text = stripDictatedMarks(nameSkills(written)).replace(/\s+/g, ' ').trim()
  if (text.length <= MAX_CHARS) return text
  const cut = startOfText(text, MAX_CHARS)
  const space = cut.lastIndexOf(' ')
  return `${(space > 0 ? cut.slice(0, space) : cut).trimEnd()}…`
}
