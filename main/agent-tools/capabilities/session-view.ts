import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { chatModelURI } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { applyContextRollover } from '@tesselwick/workspace/lib/records/views/context-rollover.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { fetchModel } from '../../providers/fetch-model.ts'
import { CapabilityFailure } from './capability.ts'

type Of = { chatId: ChatId; sessionId: SessionId }

/** Returns what the model sees of a session, or undefined if its history can't be read. */
export const readModelWindow = async (of: Of): Promise<SessionMessage[] | undefined> => (await readSession(of))?.window

/** Returns a session's whole history, and the part of it that the model sees. */
export async function readSession(of: Of): Promise<{ history: SessionMessage[]; window: SessionMessage[] } | undefined> {
  const [history, session] = await Promise.all([ChatReads.history(of), ChatReads.session(of)])
  if (!history.ok) return undefined
  const messages = history.value.filter(({ role }) => role !== 'session-context')
  const boundary = session.ok ? session.value.rolledOverAfterMessageId : undefined
  return { history: messages, window: applyContextRollover({ messages, ...(boundary && { rolledOverAfterMessageId: boundary }) }) }
}

/** Returns the model that is chosen in the chat, with the connection by which this computer reaches it. */
export async function chatsModel(chatId: ChatId): Promise<AIGatewayModel> {
  const uri = AIGatewayModelURI.Schema.safeParse(await chatModelURI(chatId)).data
  if (!uri) throw new CapabilityFailure('this conversation has not chosen a model yet, so there is none to work on.')
  const { captureException, getAIProviderConfigs, modelCache, modelRoutes } = getWorkspaceConfig()
  if (!modelCache) throw new CapabilityFailure(`model ${uri}: no models are known here`)
  const configs = getAIProviderConfigs?.() ?? []
  const model = await fetchModel({ captureException, configs, modelCache, modelURI: uri, ...(modelRoutes && { modelRoutes }) })
  if (!model.ok) throw new CapabilityFailure(`model ${uri}: ${model.error.message}`)
  return model.value
}
