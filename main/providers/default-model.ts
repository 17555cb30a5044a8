import { isForChats } from '@tesselwick/ai-gateway/lib/chat-models.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { readModelURI, type AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { isAuto, OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { newestOfTiers } from '@tesselwick/ai-gateway/lib/release-order.ts'
import { captureFor } from '../base/capture-exception.ts'
import { signedOutAccounts } from '../platform/sign-in/signed-out.ts'
import { claudeAccountStatusKnown } from './claude/account/status.ts'
import { getAIProviderConfigs, getAllAIProviderConfigs } from './configurations/configurations.ts'
import { disabledConnections, whyConnectionsAreLocked } from './configurations/provider-configs-store.ts'
import { getDefaultModelURI, setDefaultModelURI } from './default-model-preference.ts'
import { fetchModelResultsForProviders } from './fetch-model.ts'
import { diskModelCache } from './model-lists/model-cache.ts'

/** Which default may be replaced: any, only a model of the app's own platform, or none that is set. */
type Replacing = 'any' | 'nothing' | 'ours'

/** Call after the connections have changed. Replaces the default model only if no connection serves it any more. */
export async function settleDefaultModel(): Promise<void> {
  const current = getDefaultModelURI()
  const mayStay = current === undefined || (await isServed(current))
  if (getDefaultModelURI() === current) await setDefaultModel({ replacing: mayStay ? 'nothing' : 'any' })
}

/** Whether there is a default model, and a connection that serves it. */
export async function hasWorkingDefault(): Promise<boolean> {
  const current = getDefaultModelURI()
  return current !== undefined && (await isServed(current))
}

/**
 * Whether one of the connections serves a model. If a connection can't be asked right now, assume that it does. An account that was signed
 * out without the person asking is still theirs, and a notice asks them to sign in again.
 */
async function isServed(uri: AIGatewayModelURI): Promise<boolean> {
  // Connections behind a locked keyring still exist.
  if (whyConnectionsAreLocked() !== undefined) return true
  const asked = readModelURI(uri)
  // Right after launch, Claude Code may not have reported yet whether it is signed in.
  if (asked?.provider === 'claude-account') await claudeAccountStatusKnown()
  if (signedOutAccounts().some(({ id }) => id === asked?.providerConfigId)) return true
  const off = new Set(disabledConnections())
  const sameKind = getAllAIProviderConfigs().filter(({ type }) => type === asked?.provider)
  if (sameKind.some(({ id }) => id === asked?.providerConfigId || off.has(id))) return true
  const lists = await readLists(sameKind)
  return lists.some((list) => !list.ok || list.value.some(({ canonicalId }) => canonicalId === asked?.canonicalId))
}

/** Chooses the model for new chats after a connection was added or removed. */
export async function setDefaultModel({ replacing }: { replacing: Replacing }): Promise<void> {
  const current = getDefaultModelURI()
  if (current && replacing === 'nothing') return
  if (current && replacing === 'ours' && readModelURI(current)?.author !== OUR_MODELS.author) return
  const picked = pickDefaultModel(await listModels(), { replacingOurs: replacing === 'ours' })
  // Meanwhile the person may have chosen a model, or signed in to the platform again.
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

/** The models of all active connections, in the connections' order. */
async function listModels(configs = getAIProviderConfigs()): Promise<AIGatewayModel[]> {
  const lists = await readLists(configs)
  return lists.flatMap((list) => (list.ok ? list.value : []))
}

// After the first sign-in to an account, one of its models becomes the default, since the person signed in to use the plan.
// Each function returns the model's name, or undefined if the default stays.

export const setChatGPTAccountDefaultModel = ({ accountId }: { accountId: string }) =>
  setAccountDefaultModel('chatgpt-account', accountId, chatGPTAccountDefaultModel)

export const setGrokAccountDefaultModel = ({ accountId }: { accountId: string }) =>
  setAccountDefaultModel('grok-account', accountId, taggedDefault)

export const setClaudeAccountDefaultModel = (choose: Choose) => setAccountDefaultModel('claude-account', undefined, choose)

export type Choose = (models: readonly AIGatewayModel[]) => AIGatewayModel | undefined
const taggedDefault: Choose = (models) => models.find(({ tags }) => tags.includes('default'))

async function setAccountDefaultModel(type: AIProviderType, accountId: string | undefined, choose: Choose): Promise<string | undefined> {
  const accounts = getAIProviderConfigs().filter((config) => config.type === type)
  if (accountId !== undefined && (accounts.length !== 1 || accounts[0].id !== accountId)) return undefined
  const model = choose(await listModels(accounts.slice(0, 1)))
  if (!model || !getAIProviderConfigs().some(({ id }) => id === accounts[0].id)) return undefined
  setDefaultModelURI(model.uri)
  return model.name.trim()
}

/** The tiers of a plan's models that suit everyday work, best first. */
const EVERYDAY_TIERS = ['terra', 'sol', 'luna']

/** Chooses a ChatGPT plan's model for everyday work. */
export const chatGPTAccountDefaultModel: Choose = (models) => newestOfTiers(models, EVERYDAY_TIERS) ?? taggedDefault(models)
