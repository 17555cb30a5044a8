import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { AIGatewayModelURI, readModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { connectionName, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { routeModel } from '@tesselwick/ai-gateway/lib/route-model.ts'
import { fail, ok, unwrap, type Result } from '@tesselwick/shared/result.ts'
import type { ModelRoutesStore } from '../base/workspace-config.ts'
import { connectionProblem } from './configurations/connection-problem.ts'
import type { ClientOptions, ModelClient } from './clients/client-maker.ts'
import { fetchModelsForProvider, type ListContext } from './model-lists/fetch-models.ts'

type Routing = ListContext & {
  configs: readonly AIProviderConfig[]
  /** Without it, only the model's own connection is used. */
  modelRoutes?: ModelRoutesStore
  modelURI: AIGatewayModelURI
}

/** How this computer can reach the model that a chat names. */
async function findRoute({ configs, modelRoutes, modelURI, ...context }: Routing) {
  const kind = readModelURI(modelURI)?.provider
  const sameKind = configs.filter(({ type }) => type === kind)
  const lists = sameKind.map(({ cacheIdentifier }) => context.modelCache.read(cacheIdentifier))
  const route = () =>
    routeModel({
      connections: configs,
      models: lists.flatMap((list) => list ?? []),
      routes: modelRoutes?.read() ?? {},
      unread: sameKind.filter((_, index) => !lists[index]).map(({ id }) => id),
      uri: modelURI,
    })

  const found = route()
  if (found.kind !== 'none' || !lists.includes(undefined)) return found
  await Promise.all(
    sameKind.map(async (config, index) => {
      if (lists[index]) return
      const listed = await fetchModelsForProvider(config, context)
      if (listed.ok) lists[index] = listed.value
    }),
  )
  return route()
}

/** The catalog's entry for the model that a chat names, with the address by which it is reached. */
export async function fetchModel(given: Routing): Promise<Result<AIGatewayModel, TypedError>> {
  const route = await findRoute(given)
  if (route.kind === 'ask') {
    const through = given.configs.find(({ id }) => id === route.offer.params.providerConfigId)
    const name = through ? connectionName(through) : route.offer.providerName
    return fail(
      new TypedError.MayNotContinue(`This chat’s own connection isn’t available. Its reply box asks whether to continue with ${name}.`),
    )
  }
  // If nothing here serves the model, the original address says what is missing.
  const uri = route.kind === 'none' ? given.modelURI : route.uri
  const parsed = AIGatewayModelURI.parse(uri)
  if (!parsed.ok) return fail(new TypedError.NotFound(`Invalid model URI: ${uri}`))
  const { providerConfigId } = parsed.value.params
  const config = given.configs.find(({ id }) => id === providerConfigId)
  if (!config) return fail(new TypedError.NotFound(`Provider config for ${providerConfigId} not found`))
  const entryIn = (models: readonly AIGatewayModel[] | undefined) => models?.find((model) => model.uri === uri)

  const cached = entryIn(given.modelCache.read(config.cacheIdentifier))
  if (cached) return ok(cached)
  const listed = await fetchModelsForProvider(config, given)
  if (!listed.ok) return listed
  const model = entryIn(listed.value)
  return model ? ok(model) : fail(new TypedError.NotListed(`Model ${uri} not found`))
}

/** The client that streams replies of the model that a chat names. Throws if the address is invalid. */
export async function fetchAISDKModel({
  fetch,
  workspaceServerURL,
  ...given
}: Routing & Pick<ClientOptions, 'fetch'> & { workspaceServerURL: string }): Promise<Result<ModelClient, TypedError>> {
  const { params } = unwrap(AIGatewayModelURI.parse(given.modelURI))
  const model = await fetchModel(given)
  if (!model.ok) return model
  const { providerId, sourceModelId } = model.value
  const config = given.configs.find(({ id }) => id === model.value.params.providerConfigId)
  if (!config) return fail(new TypedError.NotFound(`Provider ${params.provider} not found`))
  const sourceModelIdOf = (id: string) => (id === providerId ? sourceModelId : undefined)
  // Loaded on demand: the providers' libraries are a third of the app's code, and no window should wait for them.
  const { aiSDKForProviderConfig } = await import('./clients/client-maker.ts')
  const clientOf = await aiSDKForProviderConfig(config, workspaceServerURL, { fetch, sourceModelIdOf })
  return ok(clientOf(providerId))
}

/** A list that couldn't be read, as windows show it. `why` says what the person can do about it. */
export type FailedModelList = {
  config: Pick<AIProviderConfig, 'id' | 'type'> & { displayName: string }
  message: string
  why?: string
}

const LISTS_AT_ONCE = 10

/** The lists of several connections, in their order. */
export async function fetchModelResultsForProviders(
  configs: readonly AIProviderConfig[],
  context: ListContext,
): Promise<Result<AIGatewayModel[], FailedModelList>[]> {
  const results: Result<AIGatewayModel[], FailedModelList>[] = []
  const waiting = configs.entries()
  const readNext = async () => {
    for (const [index, config] of waiting) {
      results[index] = await fetchModelResult(config, context)
    }
  }
  await Promise.all(Array.from({ length: LISTS_AT_ONCE }, readNext))
  return results
}

/** A connection's list. A failure is described as windows show it. */
export async function fetchModelResult(config: AIProviderConfig, context: ListContext): Promise<Result<AIGatewayModel[], FailedModelList>> {
  const listed = await fetchModelsForProvider(config, context)
  return listed.ok ? listed : fail(failedList(config, listed.error))
}

function failedList(config: AIProviderConfig, error: TypedError): FailedModelList {
  const { id, type } = config
  const displayName = connectionName(config)
  const shown = { displayName, id, type }
  if (!(error instanceof TypedError.Fetch)) return { config: shown, message: error.message }
  return { config: shown, message: `Failed to fetch models for ${displayName}`, why: connectionProblem(error, config).why }
}
