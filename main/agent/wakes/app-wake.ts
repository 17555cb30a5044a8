import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import type { AskWakes } from '../../agent-tools/asks/neighbours.ts'
import { appWakeNote } from '../context/apps.ts'
import { enqueueWake } from './enqueue-wake.ts'
import { saveNote } from './notes.ts'

/** Tells the chat that asked for an app what the person did about it; only while that chat is there. */
export const wakeChatForApp: AskWakes['wakeChatForApp'] = async (events, workspaceRef, id, { ask, notOnCard, quiet, signIns }) => {
  const chatId = resolveChat(id)
  const sessionId = chatId && sessionOfChat(chatId)
  if (!sessionId || !events.length) return
  // With the apps as they stand now, the chat's next message need not tell them again.
  const history = await ChatReads.history({ chatId, sessionId })
  const told = await appWakeNote({ events, history: history.ok ? history.value : [], sessionId })
  const data = { ...told, ...(ask !== undefined && { ask }), ...(notOnCard && { notOnCard }), ...(signIns && { signIns }) }
  if (quiet) await saveNote(chatId, sessionId, { type: 'data-appEvent', data })
  else await enqueueWake({ chatId, sessionId, part: { type: 'data-appEvent', data }, workspaceRef })
}
