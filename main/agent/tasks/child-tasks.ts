import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { recordChanged } from '@tesselwick/workspace/lib/chats/record-changes.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionRow } from '@tesselwick/workspace/lib/records/write/session-row.ts'
import type { Stopper } from '@tesselwick/workspace/lib/topics.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'

// A session that the chat's own session started. It exists as long as the chat does.

export type Task = {
  id: SessionId
  chatId: ChatId
  /** Such as "t1". The chat's agent uses it to name the task. */
  handle: string
  title: string
  createdAt: Date
  updatedAt: Date
  forkedAtMessageId?: MessageId
  /** Who stopped the task's last turn. Cleared by the next turn. */
  stoppedBy?: Stopper
}

export const taskOf = (chatId: ChatId, row: SessionRow): Task => {
  const { createdAt, forkedAtMessageId, handle = '', id, stoppedBy, title, updatedAt } = row
  return {
    id,
    chatId,
    handle,
    title,
    createdAt,
    updatedAt,
    ...(forkedAtMessageId && { forkedAtMessageId }),
    ...(stoppedBy && { stoppedBy }),
  }
}

/** Returns a chat's tasks, the most recently active first. Returns none for a chat that is gone or can't be read. */
export async function listChildTasks(id: string, isWanted: (sessionId: SessionId) => boolean = () => true): Promise<Task[]> {
  const chatId = resolveChat(id)
  const own = chatId && sessionOfChat(chatId)
  const sessions = own && (await ChatReads.sessions({ chatId, includeChildSessions: true }))
  if (!sessions?.ok) return []
  return sessions.value
    .filter(({ id: session, parentId }) => parentId === own && isWanted(session))
    .map((row) => taskOf(chatId!, row))
    .toSorted((one, other) => other.updatedAt.getTime() - one.updatedAt.getTime())
}

/** Returns the chat's task with this session. Returns nothing for the chat's own session and for other chats' tasks. */
export async function childTask(chatId: ChatId, sessionId: SessionId): Promise<Task | undefined> {
  const [task] = await listChildTasks(chatId, (id) => id === sessionId)
  return task
}

/** Tasks that were given work that no run has taken up yet. */
const handedWork = new Map<SessionId, number>()

/** Whether the task is working or is about to take up new work. */
export const isAtWork = (chatId: ChatId, sessionId: SessionId): boolean =>
  handedWork.has(sessionId) || chatAgents().isWorking(chatId, sessionId)

/**
 * Runs the function that gives work to a task. The task counts as working from then on, so that it never looks idle before its run begins.
 */
export async function handingWork<Answer>({ chatId, sessionId }: OfSession, hand: () => Promise<Answer>): Promise<Answer> {
  handedWork.set(sessionId, (handedWork.get(sessionId) ?? 0) + 1)
  try {
    return await hand()
  } finally {
    const others = (handedWork.get(sessionId) ?? 1) - 1
    if (others) handedWork.set(sessionId, others)
    else handedWork.delete(sessionId)
    // If it failed, no run will announce that the task is idle after all.
    recordChanged(chatId, 'agent')
  }
}
