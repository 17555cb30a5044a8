import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { connectionName, type AIProviderConfig, type AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { ModelRoutes } from '@tesselwick/ai-gateway/lib/route-model.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import { captureFor } from '../base/capture-exception.ts'
import { distinct, liveRead, type Subscribe } from '../base/live-read.ts'
import { publisher } from '../base/publisher.ts'
import { signedOutAccounts } from '../platform/sign-in/signed-out.ts'
import { CLAUDE_ACCOUNT_ID, claudeAccountStatusKnown } from './claude/account/status.ts'
import type { AccountKind } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { getAIProviderConfigs, getAllAIProviderConfigs } from './configurations/configurations.ts'
import { connectionsReadable, disabledConnections } from './configurations/provider-configs-store.ts'
import { fetchModelResult, type FailedModelList } from './fetch-model.ts'
import { diskModelCache } from './model-lists/model-cache.ts'
import { diskModelRoutes } from './model-routes.ts'

/**
 * Everything that windows need to show the state of a chat's model. It is sent as a whole, because parts sent one after another would
 * briefly contradict each other.
 */
export type Catalog = {
  /** All connections, in the order in which routing prefers them. */
  connections: (Pick<AIProviderConfig, 'id' | 'type'> & { displayName: string; isOff: boolean })[]
  errors: FailedModelList[]
  /** The models of all active connections, in the connections' order. */
  models: AIGatewayModel[]
  routes: ModelRoutes
  /** Accounts that were signed out without the person asking. */
  signedOut: { id?: string; label?: string; type: AccountKind }[]
  /** Connections whose list hasn't arrived yet. Until then, their previous models are included. */
  waiting: AIProviderConfigId[]
}

export const onProviderConfigUpdate: Subscribe = (onChange) => publisher.subscribe('provider-config.updated', onChange)
const ACCOUNT_TOPICS = ['chatgpt-account.updated', 'claude-account.updated', 'grok-account.updated'] as const

/** Yields the catalog now, whenever a list arrives, and after every change of the connections. */
export async function* liveCatalog(signal?: AbortSignal): AsyncGenerator<Catalog, void, void> {
  await connectionsReadable()
  const lists = createModelLists()
  const accounts = ACCOUNT_TOPICS.map(
    (topic): Subscribe =>
      (onChange) =>
        publisher.subscribe(topic, onChange),
  )
  yield* distinct(liveRead({ changes: [lists.follow, ...accounts], read: lists.read, signal }))
}

/** Reads the lists of all active connections independently, so that one slow provider doesn't hold up the others. */
function createModelLists() {
  const context = { captureException: captureFor('ai-gateway'), modelCache: diskModelCache }
  const answers = new Map<AIProviderConfigId, Result<AIGatewayModel[], FailedModelList>>()
  let asked = {}
  /** Whether Claude Code has said if it is signed in. Until then, the account isn't a connection, but hasn't gone either. */
  let isClaudeKnown = false

  const follow: Subscribe = (onChange) => {
    const askAll = () => {
      const round = (asked = {})
      for (const config of getAIProviderConfigs()) {
        void fetchModelResult(config, context).then((answer) => {
          // The connections have changed since, and all have been asked again.
          if (asked !== round) return
          answers.set(config.id, answer)
          onChange()
        })
      }
      onChange()
    }
    const claudeKnown = () => {
      isClaudeKnown = true
      onChange()
    }
    claudeAccountStatusKnown().then(claudeKnown, claudeKnown)
    askAll()
    const stop = onProviderConfigUpdate(askAll)
    return () => {
      asked = {}
      stop()
    }
  }

  function read(): Catalog {
    const inUse = getAIProviderConfigs()
    const off = new Set(disabledConnections())
    const lists = inUse.map(({ cacheIdentifier, id }) => ({ answer: answers.get(id), last: diskModelCache.read(cacheIdentifier) ?? [] }))
    return {
      connections: getAllAIProviderConfigs().map((config) => ({
        displayName: connectionName(config),
        id: config.id,
        isOff: off.has(config.id),
        type: config.type,
      })),
      errors: lists.flatMap(({ answer }) => (answer?.ok === false ? [answer.error] : [])),
      models: lists.flatMap(({ answer, last }) => (!answer ? last : answer.ok ? answer.value : [])),
      routes: diskModelRoutes.read(),
      signedOut: signedOutAccounts(),
      // Claude's list may already be pending before it is known everywhere that the account is signed in, so remove duplicates.
      waiting: [...new Set([...inUse.map(({ id }) => id).filter((id) => !answers.has(id)), ...(isClaudeKnown ? [] : [CLAUDE_ACCOUNT_ID])])],
    }
  }
  return { follow, read }
}
