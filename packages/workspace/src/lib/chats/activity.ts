import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import { latestStepIn } from '../transcript/latest-step.ts'
import { chatAgents } from './chat-agents.ts'
import { sessionOfChat } from './chat-index.ts'
import { ChatReads } from './chat-reads.ts'

// What is at work in a chat right now.

export type TaskAtWork = {
  sessionId: SessionId
  title: string
  /** In milliseconds. */
  updatedAt: number
  /** The line that tells what it is doing. */
  step?: string
  /** The session of the chat that the task is listed under. */
  chat?: SessionId
}

/** The chat's tasks at work, the one that moved last first. */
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

/** The line by which a session at work is read, the running turn's calls included. */
async function latestStep({ chatId, sessionId }: { chatId: ChatId; sessionId: SessionId }): Promise<string | undefined> {
  const transcript = await ChatReads.transcript({ chatId, sessionId, inherited: false })
  return transcript.ok ? latestStepIn(transcript.value) : undefined
}

/** The root of the running agents, as far as it is asked here. */
type SessionActors = { sessionsOf: (chatId: string) => readonly { sessionId: string; tags: readonly string[] }[] }

/** The chat's live sessions with the tags of their state. */
export function getChatAgentStatus({ id, workspaceRef }: { id: ChatId; workspaceRef: SessionActors }) {
  const sessionActors = workspaceRef.sessionsOf(id).map(({ sessionId, tags }) => ({ sessionId, tags: Array.from(tags) }))
  return { chatId: id, sessionActors }
}
