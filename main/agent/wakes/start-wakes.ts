import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import type { AskWakes } from '../../agent-tools/asks/services.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import { acceptWakes, enqueueWake } from './enqueue-wake.ts'
import { startJobWakes } from './job-wakes.ts'
import { saveNote } from '../../base/turns/session-notes.ts'
import { startSignInWake } from './sign-in-wakes.ts'
import { appWakeNote } from '../context/apps.ts'

/** Tells the chat that asked for an app what the person did about it, if the chat still exists. */
const wakeChatForApp: AskWakes['wakeChatForApp'] = async (events, workspaceRef, id, { ask, notOnCard, quiet, signIns }) => {
  const chatId = resolveChat(id)
  const sessionId = chatId && sessionOfChat(chatId)
  if (!sessionId || !events.length) return
  // Includes the current state of the apps, so that the chat's next message needn't repeat it.
  const history = await ChatReads.history({ chatId, sessionId })
  const told = await appWakeNote({ events, history: history.ok ? history.value : [], sessionId })
  const data = { ...told, ...(ask !== undefined && { ask }), ...(notOnCard && { notOnCard }), ...(signIns && { signIns }) }
  if (quiet) await saveNote(chatId, sessionId, { type: 'data-appEvent', data })
  else await enqueueWake({ chatId, sessionId, part: { type: 'data-appEvent', data }, workspaceRef })
}

/** Tells the agent of answers to its cards. */
export const askWakes: AskWakes = {
  enqueueWake,
  saveNote,
  wakeChatForApp,
  workingNow: (chatId, sessionId) => chatAgents().isWorking(chatId, sessionId),
}

/** Starts everything that wakes sessions by itself. A quit must call `writeWaitingWakes` before it stops the agents. */
export function startWakes({ workspaceRef }: { workspaceRef: WorkspaceActorRef }): () => void {
  acceptWakes()
  const stops = [startJobWakes(workspaceRef), startSignInWake(workspaceRef)]
  return () => {
    for (const stop of stops) stop()
  }
}
