import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import { latestStepIn } from '../transcript/latest-step.ts'
import { chatAgents } from './chat-agents.ts'
import { sessionOfChat } from './chat-index.ts'
import { ChatReads } from './chat-reads.ts'

// Which tasks are running in a chat right now.

export type TaskAtWork = {
  sessionId: SessionId
  title: string
  /** In milliseconds. */
  updatedAt: number
  /** A line that says what the task is doing. */
  step?: string
  /** The chat's own session, under which the task is listed. */
  chat?: SessionId
}

/** The running tasks of a chat, the most recently active first. */
export async function chatActivity(chatId: ChatId): Promise<{ running: TaskAtWork[] }> {
  if (!chatAgents().isWorking(chatId)) return { running: [] }
  const chat = sessionOfChat(chatId)
  const sessions = await ChatReads.sessions({ chatId, includeChildSessions: true })
  const tasks = sessions.ok
    ? sessions.value.filter(({ id, parentId }) => parentId && parentId === chat && chatAgents().isWorking(chatId, id))
    : []
  const newestFirst = tasks.toSorted((one, other) => other.updatedAt.getTime() - one.updatedAt.getTime())
  const running = newestFirst.map(async ({ id, title, updatedAt }) => {
    const step = await latestStep({ chatId, sessionId: id })
    return { sessionId: id, title, updatedAt: updatedAt.getTime(), ...(step && { step }), ...(chat && { chat }) }
  })
  return { running: await Promise.all(running) }
}

/** The line that says what a running session is doing, including calls of the current turn. */
async function latestStep({ chatId, sessionId }: { chatId: ChatId; sessionId: SessionId }): Promise<string | undefined> {
  const transcript = await ChatReads.transcript({ chatId, sessionId, inherited: false })
  return transcript.ok ? latestStepIn(transcript.value) : undefined
}

/** The part of the running agents' registry that is needed here. */
type SessionActors = { sessionsOf: (chatId: string) => readonly { sessionId: string; tags: readonly string[] }[] }

/** The running sessions of a chat, with tags for their state. */
export function getChatAgentStatus({ id, workspaceRef }: { id: ChatId; workspaceRef: SessionActors }) {
  const sessionActors = workspaceRef.sessionsOf(id).map(({ sessionId, tags }) => ({ sessionId, tags: Array.from(tags) }))
  return { chatId: id, sessionActors }
}
