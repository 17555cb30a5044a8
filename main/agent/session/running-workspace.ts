import type { ChatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import { isWorking, type WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import { hasWakeOnItsWay } from '../wakes/on-its-way.ts'

let running: WorkspaceActorRef | undefined

/** Returns the agents of the open workspace, for commands that agents run. */
export function runningWorkspace(): WorkspaceActorRef {
  if (!running) throw new Error('No workspace is open')
  return running
}

export const setRunningWorkspace = (workspaceRef: WorkspaceActorRef | undefined): void => {
  running = workspaceRef
}

/** The chats in which an agent, or a task of its own, is in a turn. */
export const chatsAtWork = (): string[] => running?.liveChatIds().filter((id) => running && isWorking(running, id)) ?? []

/** What the rest of the app asks about agents. While no workspace is open, none is working. */
export const runningAgents: ChatAgents = {
  isWorking: (chatId, sessionId) => running !== undefined && isWorking(running, chatId, sessionId),
  hasWakeOnItsWay,
}
