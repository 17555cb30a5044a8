/*
 * Lets a model with a search tool answer a query, and yields the summary again each time it has
 * grown, so a caller can show it while it is written. The parts of the model's stream add text,
 * pages, usage or the served model to one running summary, and each answer holds all that came
 * before it. Problems end the generator with one failed answer, while an abort ends it without a
 * further one. The caller should therefore take the last answer as the result.
 */
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { namesSameModel } from '@tesselwick/ai-gateway/lib/model-name.ts'
import { connectionName, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { activityTelemetry } from '@tesselwick/workspace/lib/activity/requests/activity-telemetry.ts'
import type { WebSearchResults } from '@tesselwick/workspace/lib/agent-tools/tools/web.ts'
import { APICallError, RetryError, streamText } from 'ai'
import { z } from 'zod'
import { captureFor } from '../../base/capture-exception.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { CLIENT_SESSION_ID_HEADER } from '../../platform/headers.ts'
import { getWorkspaceServerURL } from '../../providers/server/server-url.ts'
import type { SearchAnswer, SearchCall } from './search-results.ts'

type Summary = Extract<WebSearchResults, { kind: 'summary' }>
/**
 * Leaving out `maxRetries` keeps the default of the `ai` library, since it is only passed on when
 * it is set.
 */
type Asked = SearchCall & {
  callingModel: Pick<AIGatewayModel, 'params' | 'providerId'>
  configs: readonly AIProviderConfig[]
  maxRetries?: number | undefined
}

const capture = captureFor('web-search')
/**
 * Used when the config has no model cache: reading finds nothing and writing keeps nothing, so the
 * lookup needs no case of its own.
 */
const NO_LISTS = { read: () => undefined, write() {} }

/**
 * Has a model search and sum up what it found. It is a model of the chat's connection if possible, or else of another one. The summary
 * grows as it is written.
 */
export async function* searchWithProviderModel({
  callingModel,
  chatId,
  configs,
  maxRetries,
  query,
  sessionId,
  signal,
}: Asked): AsyncGenerator<SearchAnswer, void> {
  // The providers' adapters are a third of the app's code, so they are loaded only for a search.
  const { getWebSearchModel } = await import('../../providers/services/search-models.ts')
  const { modelCache = NO_LISTS } = getWorkspaceConfig()
  const found = await getWebSearchModel({ callingModel, configs, modelCache, workspaceServerURL: getWorkspaceServerURL() })
  if (!found.ok) {
    yield { ok: false, errorMessage: found.error.message, errorType: 'no-search-backend' }
    return
  }
  const { config, model, providerOptions, tools } = found.value
  // Kept apart from `text` so that the snippets come first in the summary, even if a search
  // finishes after the model began to write.
  const snippets: string[] = []
  let text = ''
  let summary: Summary = {
    kind: 'summary',
    modelId: model.modelId,
    provider: { displayName: connectionName(config), id: config.id, type: config.type },
    sources: [],
    text: '',
    usage: {},
  }
  // Builds a new object each time, so an answer that was already yielded doesn't change later.
  // Snippets `A` and `B` with the text `C` give three paragraphs in that order. `snippets` and
  // `text` have to be updated before the call.
  const grown = (more: Partial<Summary> = {}): SearchAnswer => {
    summary = { ...summary, text: [...snippets, text].filter(Boolean).join('\n\n'), ...more }
    return { ok: true, results: summary }
  }
  /** The model names a page at every sentence that is based on it, so drop the repeats. */
  const withSources = (named: Summary['sources']) => ({
    sources: named.reduce((all, page) => (all.some(({ url }) => url === page.url) ? all : [...all, page]), summary.sources),
  })
  try {
    const { stream } = streamText({
      abortSignal: signal,
      headers: { [CLIENT_SESSION_ID_HEADER]: sessionId },
      instructions: searchSystemPrompt(),
      model,
      // The error is reported once, below.
      onError() {},
      prompt: query,
      providerOptions,
      telemetry: activityTelemetry({ chatId, connection: config, kind: 'search', purpose: 'web-search', sessionId }),
      tools,
      ...(maxRetries !== undefined && { maxRetries }),
    })
    for await (const part of stream) {
      switch (part.type) {
        case 'abort':
          // Whoever aborted needs no error. What was yielded before stays as it was.
          return
        case 'error':
          // Thrown so that errors within the stream and errors thrown by it are reported in the
          // same place, the `catch` below.
          throw part.error
        case 'finish-step': {
          const { modelId } = part.response
          // The served model is only worth a mention if its name means another model than the one
          // that was asked for.
          if (modelId && !namesSameModel(model.modelId, modelId)) yield grown({ modelIdServed: modelId })
          break
        }
        case 'source':
          // Sources of other types have no web address to show. A missing or blank title is left
          // out.
          if (part.sourceType === 'url') yield grown(withSources([{ ...(part.title && { title: part.title }), url: part.url }]))
          break
        case 'text-delta':
          text += part.text
          yield grown()
          break
        case 'tool-result': {
          // This tool's results come as data that holds both passages and pages, so they are taken
          // over here. Results of other tools add nothing at this point.
          const entries = part.toolName === 'perplexity_search' ? getPerplexityResults(part.output) : []
          if (!entries.length) break
          snippets.push(...entries.map(({ snippet }) => snippet))
          yield grown(withSources(entries.map(({ title, url }) => ({ title, url }))))
          break
        }
        case 'finish': {
          // `totalUsage` is the sum over all steps, so it replaces the usage instead of being
          // added to it.
          const { inputTokens, outputTokens, totalTokens } = part.totalUsage
          yield grown({ usage: { inputTokens, outputTokens, totalTokens } })
          break
        }
      }
    }
  } catch (thrown) {
    // An abort can also surface as an exception. It is neither captured nor shown as a failed
    // search.
    if (signal.aborted) return
    // After several attempts the library throws a `RetryError` around the real ones. The last
    // attempt's error has the useful message and, for an API call, the response's body.
    const cause = RetryError.isInstance(thrown) ? thrown.lastError : thrown
    const errorMessage = `Failed to perform web search: ${cause instanceof Error ? cause.message : 'Unknown error'}`
    const responseBody = APICallError.isInstance(cause) ? cause.responseBody : undefined
    capture(new Error(errorMessage, { cause }), { chatId, data: { responseBody }, providerId: config.type })
    // May follow answers that already held a part of the summary, so a caller has to expect a
    // failure after successes.
    yield { ok: false, errorMessage, errorType: 'api-call', ...(responseBody !== undefined && { responseBody }) }
  }
}

const PerplexitySchema = z.object({ results: z.array(z.object({ snippet: z.string(), title: z.string(), url: z.string() })) })
/**
 * Output of another shape gives an empty list instead of an exception, and the search goes on
 * without snippets.
 */
const getPerplexityResults = (output: unknown) => PerplexitySchema.safeParse(output).data?.results ?? []

/** Returns the date, such as December 21, 2026. */
export const today = (): string => new Date().toLocaleDateString('en-US', { dateStyle: 'long' })

/**
 * A function, so that the date is worked out for each search. A constant would keep the day on
 * which the app was started.
 */
const searchSystemPrompt =
  () => `You look up a query on the web now and report what you find. Today is ${today()}. Never answer from memory.

- Search once, and again only when the first results miss the query entirely. If a proper noun matches nothing, it may be misspelled or misheard: search the closest name that exists, and say which name you searched.
- Reply in at most 150 words: the facts that answer the query, each attributed to the page it came from, with the date that the page shows if it shows one. Keep the source's own wording for names, numbers, prices, versions and dates.
- Leave out what you did not find. When results disagree, or the query turns on something that you could not confirm, say so plainly.`
