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
 * All that windows need to say how a chat's model stands. It comes in one piece: parts that came one after the other would contradict
 * each other for a moment.
 */
export type Catalog = {
  /** Every connection, in the order in which routing prefers them. */
  connections: (Pick<AIProviderConfig, 'id' | 'type'> & { displayName: string; isOff: boolean })[]
  /** The lists that could not be read. */
  errors: FailedModelList[]
  /** The models of every connection in use, in the connections' order. */
  models: AIGatewayModel[]
  routes: ModelRoutes
  /** Accounts whose sign-in ended without the person asking for it. */
  signedOut: { id?: string; type: AccountKind }[]
  /** Those whose list is still out. Until then the models that they listed last stand among the others. */
  waiting: AIProviderConfigId[]
}

export const onProviderConfigUpdate: Subscribe = (onChange) => publisher.subscribe('provider-config.updated', onChange)
const ACCOUNT_TOPICS = ['chatgpt-account.updated', 'claude-account.updated', 'grok-account.updated'] as const

/** The catalog now, and again as each list arrives and after every change of the connections. */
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

/** The lists of all connections in use, each asked for by itself: a provider that never answers holds nobody up. */
function createModelLists() {
  const context = { captureException: captureFor('ai-gateway'), modelCache: diskModelCache }
  const answers = new Map<AIProviderConfigId, Result<AIGatewayModel[], FailedModelList>>()
  let asked = {}
  /** Claude Code is asked whether it is signed in: before its answer the account is no connection, and not gone either. */
  let isClaudeKnown = false

  const follow: Subscribe = (onChange) => {
    const askAll = () => {
      const round = (asked = {})
      for (const config of getAIProviderConfigs()) {
        void fetchModelResult(config, context).then((answer) => {
          // The connections have changed since, and were all asked again.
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
      // Claude's own list may be out already, before all have been told that it is signed in.
      waiting: [...new Set([...inUse.map(({ id }) => id).filter((id) => !answers.has(id)), ...(isClaudeKnown ? [] : [CLAUDE_ACCOUNT_ID])])],
    }
  }
  return { follow, read }
}
