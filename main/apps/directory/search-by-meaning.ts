/*
 * Finds services for words that no name matches by putting one question per listed service to a
 * decision model and turning the slugs it favours back into entries.
 */
import { getAIProviderConfigs } from '../../providers/configurations/configurations.ts'
import { askDecisionModel, type DecisionBody, type DecisionResponse } from '../../providers/decision/ask-decision-model.ts'
import { getAppCatalog } from './directory.ts'
import type { AppCatalogEntry } from './entry.ts'
import { appMeaningRequest, pickMeant } from './search.ts'

type Asked = { surface: 'agent' | 'apps'; signal?: AbortSignal | undefined }
type Ask = (body: DecisionBody, asked: Asked) => Promise<DecisionResponse['answers'] | undefined>

/** Services that the words may mean although no name matches, likeliest first. Empty if no model can be asked. */
export async function findServicesByMeaning(words: string, asked: Asked, ask: Ask = askModel): Promise<AppCatalogEntry[]> {
  const entries = getAppCatalog()
  // A failed request becomes undefined, which `pickMeant` takes as no answers, so the result is an
  // empty list instead of a rejection.
  const slugs = pickMeant(await ask(appMeaningRequest(words, entries), asked).catch(() => undefined))
  // Looks up in the same `entries` the questions came from, even if the directory was replaced
  // meanwhile. Unknown slugs drop out.
  return slugs.flatMap((slug) => entries.find((entry) => entry.slug === slug) ?? [])
}

async function askModel(body: DecisionBody, { signal, surface }: Asked) {
  const activity = { purpose: 'app-search', surface }
  const decision = await askDecisionModel({ activity, body, configs: getAIProviderConfigs(), ...(signal && { signal }) })
  return decision?.response.answers
}
