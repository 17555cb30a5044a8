import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionRow } from '@tesselwick/workspace/lib/records/write/session-row.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { fetchModel } from '../../providers/fetch-model.ts'
import { CapabilityFailure } from './capability.ts'

type Of = { chatId: ChatId; sessionId: SessionId }

/** What capabilities read of the chat that calls them. The app hands it in once, as it starts. */
export type SessionReads = {
  history: (of: Of) => Promise<Result<SessionMessage[]>>
  session: (of: Of) => Promise<Result<SessionRow>>
  /** The messages that the model's next request would send. */
  modelWindow: (of: { messages: SessionMessage[]; model?: AIGatewayModel; session?: SessionRow }) => { messages: SessionMessage[] }
  /** The model that the chat's picker is on. */
  chatModelURI: (chatId: ChatId) => AIGatewayModelURI | undefined | Promise<AIGatewayModelURI | undefined>
}

let reads: SessionReads | undefined

export function installSessionReads(given: SessionReads | undefined): void {
  reads = given
}

/** What the model sees of a session, or nothing where its history cannot be read. */
export const readModelWindow = async (of: Of & { model?: AIGatewayModel }): Promise<SessionMessage[] | undefined> =>
  (await readSession(of))?.window

/** A session's whole history, and what the model sees of it. */
export async function readSession({
  model,
  ...of
}: Of & { model?: AIGatewayModel }): Promise<{ history: SessionMessage[]; window: SessionMessage[] } | undefined> {
  if (!reads) return undefined
  const [history, session] = await Promise.all([reads.history(of), reads.session(of)])
  if (!history.ok) return undefined
  const messages = history.value.filter(({ role }) => role !== 'session-context')
  const window = reads.modelWindow({ messages, ...(model && { model }), ...(session.ok && { session: session.value }) }).messages
  return { history: messages, window }
}

/** The model that the chat's picker is on, as this computer reaches it. */
export async function chatsModel(chatId: ChatId): Promise<AIGatewayModel> {
  const uri = await reads?.chatModelURI(chatId)
  if (!uri) throw new CapabilityFailure('this conversation has not chosen a model yet, so there is none to work on.')
  const { captureException, getAIProviderConfigs, modelCache, modelRoutes } = getWorkspaceConfig()
  if (!modelCache) throw new CapabilityFailure(`model ${uri}: no models are known here`)
  const configs = getAIProviderConfigs?.() ?? []
  const model = await fetchModel({ captureException, configs, modelCache, modelURI: uri, ...(modelRoutes && { modelRoutes }) })
  if (!model.ok) throw new CapabilityFailure(`model ${uri}: ${model.error.message}`)
  return model.value
}
