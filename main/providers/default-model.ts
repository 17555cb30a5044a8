import { isForChats } from '@tesselwick/ai-gateway/lib/chat-models.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { readModelURI, type AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { isAuto, OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { newestOfTiers } from '@tesselwick/ai-gateway/lib/release-order.ts'
import { captureFor } from '../base/capture-exception.ts'
import { getAIProviderConfigs, getAllAIProviderConfigs } from './configurations/configurations.ts'
import { disabledConnections, whyConnectionsAreLocked } from './configurations/provider-configs-store.ts'
import { getDefaultModelURI, setDefaultModelURI } from './default-model-preference.ts'
import { fetchModelResultsForProviders } from './fetch-model.ts'
import { diskModelCache } from './model-lists/model-cache.ts'

/** Which default may be replaced: whatever is set, only one of our platform's models, or none. */
type Replacing = 'any' | 'nothing' | 'ours'

/** After the connections changed: a default that none of them serves any more is replaced, any other stays. */
export async function settleDefaultModel(): Promise<void> {
  const current = getDefaultModelURI()
  const mayStay = current === undefined || (await isServed(current))
  // The person may have chosen another meanwhile.
  if (getDefaultModelURI() === current) await setDefaultModel({ replacing: mayStay ? 'nothing' : 'any' })
}

/** Whether a connection here serves a model. One that can't be asked right now may. */
async function isServed(uri: AIGatewayModelURI): Promise<boolean> {
  // Those behind a locked keyring are not gone.
  if (whyConnectionsAreLocked() !== undefined) return true
  const asked = readModelURI(uri)
  const off = new Set(disabledConnections())
  const sameKind = getAllAIProviderConfigs().filter(({ type }) => type === asked?.provider)
  if (sameKind.some(({ id }) => id === asked?.providerConfigId || off.has(id))) return true
  const lists = await readLists(sameKind)
  return lists.some((list) => !list.ok || list.value.some(({ canonicalId }) => canonicalId === asked?.canonicalId))
}

/** Picks the model that new chats start on, when a connection came or went. */
export async function setDefaultModel({ replacing }: { replacing: Replacing }): Promise<void> {
  const current = getDefaultModelURI()
  if (current && replacing === 'nothing') return
  if (current && replacing === 'ours' && readModelURI(current)?.author !== OUR_MODELS.author) return
  const picked = pickDefaultModel(await listModels(), { replacingOurs: replacing === 'ours' })
  // The person may have chosen one while the lists were read, or signed in to our platform again.
  const isBack = replacing === 'ours' && getAllAIProviderConfigs().some(({ type }) => type === OUR_MODELS.providerType)
  if (!picked || isBack || getDefaultModelURI() !== current) return
  setDefaultModelURI(picked.uri)
}

export function pickDefaultModel(
  catalog: readonly AIGatewayModel[],
  { replacingOurs = false }: { replacingOurs?: boolean } = {},
): AIGatewayModel | undefined {
  const defaults = catalog.filter(({ tags }) => tags.includes('default'))
  if (replacingOurs) return defaults.find(({ author }) => author !== OUR_MODELS.author)
  return (
    defaults.find(isAuto) ??
    defaults.find(({ author }) => author === OUR_MODELS.author) ??
    defaults.find(({ params }) => params.provider === OUR_MODELS.providerType) ??
    defaults.at(0) ??
    catalog.find(({ tags }) => tags.includes('recommended')) ??
    catalog.find(isForChats)
  )
}

const readLists = (configs: readonly AIProviderConfig[]) =>
  fetchModelResultsForProviders(configs, { captureException: captureFor('ai-gateway'), modelCache: diskModelCache })

/** Every model of the connections in use, in their order. */
async function listModels(configs = getAIProviderConfigs()): Promise<AIGatewayModel[]> {
  const lists = await readLists(configs)
  return lists.flatMap((list) => (list.ok ? list.value : []))
}

// After a sign-in the account's own model becomes the default, whatever was set: the person signed in to use the plan.
// Each answers the model's name, or nothing when the default stays.

export const setChatGPTAccountDefaultModel = ({ accountId }: { accountId: string }) =>
  setAccountDefaultModel('chatgpt-account', accountId, chatGPTAccountDefaultModel)

export const setGrokAccountDefaultModel = ({ accountId }: { accountId: string }) =>
  setAccountDefaultModel('grok-account', accountId, taggedDefault)

export const setClaudeAccountDefaultModel = () =>
  setAccountDefaultModel('claude-account', undefined, (models) => taggedDefault(models) ?? models.at(0))

type Choose = (models: readonly AIGatewayModel[]) => AIGatewayModel | undefined
const taggedDefault: Choose = (models) => models.find(({ tags }) => tags.includes('default'))

async function setAccountDefaultModel(type: AIProviderType, accountId: string | undefined, choose: Choose): Promise<string | undefined> {
  const accounts = getAIProviderConfigs().filter((config) => config.type === type)
  // A further account leaves the default where it is.
  if (accountId !== undefined && (accounts.length !== 1 || accounts[0].id !== accountId)) return undefined
  const model = choose(await listModels(accounts.slice(0, 1)))
  // It may have been signed out while its list was read.
  if (!model || !getAIProviderConfigs().some(({ id }) => id === accounts[0].id)) return undefined
  setDefaultModelURI(model.uri)
  return model.name.trim()
}

/** The tiers of a plan's models that suit everyday work, the best suited first. */
const EVERYDAY_TIERS = ['terra', 'sol', 'luna']

/** The model of a ChatGPT plan for everyday work. */
export const chatGPTAccountDefaultModel: Choose = (models) => newestOfTiers(models, EVERYDAY_TIERS) ?? taggedDefault(models)
