import { useQuery, type QueryKey } from '@tanstack/react-query'
import type { DecisionBody, DecisionResponse } from '../../../../main/providers/decision/ask-decision-model.ts'
import { rpcClient } from '../base/rpc/client.ts'

// The decision model only improves features that also work without it, since most people have no access to one.

type DecisionAsk = DecisionBody | readonly DecisionBody[]
/** How the requests appear in the activity log. */
type DecisionActivity = { purpose: string; surface: string }

const FRESH_MS = 10_000

/** Whether there is a model to ask. Undefined until that is known. */
export function useDecisionModelAvailable(enabled: boolean): boolean | undefined {
  const { data, isError } = useQuery(rpcClient.workspace.decision.available.queryOptions({ enabled, retry: false, staleTime: FRESH_MS }))
  return isError ? false : data
}

type Asking = { activity: DecisionActivity; queryKey: QueryKey }

/**
 * Asks once for each key, which must name everything that the question depends on. `latest` keeps the last key's answer until the next one
 * arrives.
 */
export function useDecision(ask: DecisionAsk | undefined, { activity, queryKey }: Asking) {
  const available = useDecisionModelAvailable(ask !== undefined)
  const { data, isFetching, isPlaceholderData } = useQuery({
    enabled: ask !== undefined && available === true,
    placeholderData: (before: DecisionResponse | undefined) => before,
    queryFn: ({ signal }) => askInParts(ask ?? [], activity, signal),
    queryKey: ['decision', ...queryKey],
    retry: false,
    staleTime: Infinity,
  })
  return { answer: isPlaceholderData ? undefined : data, available, isAsking: isFetching, latest: data }
}

/** Sends all parts at once and combines the answers. If one fails, all fail. */
async function askInParts(ask: DecisionAsk, activity: DecisionActivity, signal?: AbortSignal): Promise<DecisionResponse> {
  const parts = Array.isArray(ask) ? (ask as readonly DecisionBody[]) : [ask as DecisionBody]
  const [first, ...more] = await Promise.all(parts.map((part) => rpcClient.workspace.decision.ask.call({ ...part, activity }, { signal })))
  if (!first) throw new Error('A decision ask needs at least one request')
  return { ...first, answers: Object.assign({}, first.answers, ...more.map(({ answers }) => answers)) }
}
