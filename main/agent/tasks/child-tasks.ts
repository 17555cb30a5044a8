import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { recordChanged } from '@tesselwick/workspace/lib/chats/record-changes.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionRow } from '@tesselwick/workspace/lib/records/write/session-row.ts'
import type { Stopper } from '@tesselwick/workspace/lib/topics.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'

// A task is a session of its chat that the chat's own session started. It stays as long as the chat does.

export type Task = {
  id: SessionId
  chatId: ChatId
  /** "t1": by which the chat's agent names it. */
  handle: string
  title: string
  createdAt: Date
  updatedAt: Date
  forkedAtMessageId?: MessageId
  /** Who stopped its last turn, until it has another. */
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

/** The tasks of a chat, the newest activity first; none for a chat that is gone or cannot be read. */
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

/** The chat's task with this session; nothing for the chat's own session and for other chats' tasks. */
export async function childTask(chatId: ChatId, sessionId: SessionId): Promise<Task | undefined> {
  const [task] = await listChildTasks(chatId, (id) => id === sessionId)
  return task
}

/** Tasks that were handed work which their run has yet to take up. */
const handedWork = new Map<SessionId, number>()

/** Whether the task works, or is about to take up what it was just handed. */
export const isAtWork = (chatId: ChatId, sessionId: SessionId): boolean =>
  handedWork.has(sessionId) || chatAgents().isWorking(chatId, sessionId)

/** Does what hands a task work. Nobody sees it at rest between the writing of that work and its run. */
export async function handingWork<Answer>({ chatId, sessionId }: OfSession, hand: () => Promise<Answer>): Promise<Answer> {
  handedWork.set(sessionId, (handedWork.get(sessionId) ?? 0) + 1)
  try {
    return await hand()
  } finally {
    const others = (handedWork.get(sessionId) ?? 1) - 1
    if (others) handedWork.set(sessionId, others)
    else handedWork.delete(sessionId)
    // Where it failed, no run tells that the task is at rest after all.
    recordChanged(chatId, 'agent')
  }
}
