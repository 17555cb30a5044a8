import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import type { AskWakes } from '../../agent-tools/asks/neighbours.ts'
import type { WorkspaceActorRef } from '../../base/workspace-actor-ref.ts'
import { wakeChatForApp } from './app-wake.ts'
import { acceptWakes, enqueueWake } from './enqueue-wake.ts'
import { startJobWakes } from './job-wakes.ts'
import { saveNote } from './notes.ts'
import { startSignInWake } from './sign-in-wakes.ts'

/** How the agent hears of the answers to its cards. */
export const askWakes: AskWakes = {
  enqueueWake,
  saveNote,
  wakeChatForApp,
  workingNow: (chatId, sessionId) => chatAgents().isWorking(chatId, sessionId),
}

/** Begins what wakes sessions by itself. A quit calls `writeWaitingWakes` before it stops the agents. */
export function startWakes({ workspaceRef }: { workspaceRef: WorkspaceActorRef }): () => void {
  acceptWakes()
  const stops = [startJobWakes(workspaceRef), startSignInWake(workspaceRef)]
  return () => {
    for (const stop of stops) stop()
  }
}
