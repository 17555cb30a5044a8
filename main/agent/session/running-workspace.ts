import type { ChatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import { isWorking, type WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import { hasWakeOnItsWay } from '../wakes/on-its-way.ts'

let running: WorkspaceActorRef | undefined

/** The agents of the open workspace, for commands that agents give. */
export function runningWorkspace(): WorkspaceActorRef {
  if (!running) throw new Error('No workspace is open')
  return running
}

export const setRunningWorkspace = (workspaceRef: WorkspaceActorRef | undefined): void => {
  running = workspaceRef
}

/** What the rest of the app asks of the agents; none is at work while no workspace is open. */
export const runningAgents: ChatAgents = {
  isWorking: (chatId, sessionId) => running !== undefined && isWorking(running, chatId, sessionId),
  hasWakeOnItsWay,
}
