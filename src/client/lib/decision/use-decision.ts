import { useQuery, type QueryKey } from '@tanstack/react-query'
import type { DecisionBody, DecisionResponse } from '../../../../main/providers/decision/ask-decision-model.ts'
import { rpcClient } from '../../rpc/client.ts'

// Answers of the decision model only ever improve what works without them: most people can't reach one.

type DecisionAsk = DecisionBody | readonly DecisionBody[]
/** How the requests are recorded. */
type DecisionActivity = { purpose: string; surface: string }

const FRESH_MS = 10_000

/** Whether a question could be sent; unknown until answered. */
export function useDecisionModelAvailable(enabled: boolean): boolean | undefined {
  const { data, isError } = useQuery(rpcClient.workspace.decision.available.queryOptions({ enabled, retry: false, staleTime: FRESH_MS }))
  return isError ? false : data
}

type Asking = { activity: DecisionActivity; queryKey: QueryKey }

/** Asks once for each key, which names all that is asked about. `latest` goes on from the last key's answer until the next one comes. */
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

/** Sends every part at once and lays the answers together. One failure fails all. */
async function askInParts(ask: DecisionAsk, activity: DecisionActivity, signal?: AbortSignal): Promise<DecisionResponse> {
  const parts = Array.isArray(ask) ? (ask as readonly DecisionBody[]) : [ask as DecisionBody]
  const [first, ...more] = await Promise.all(parts.map((part) => rpcClient.workspace.decision.ask.call({ ...part, activity }, { signal })))
  if (!first) throw new Error('A decision ask needs at least one request')
  return { ...first, answers: Object.assign({}, first.answers, ...more.map(({ answers }) => answers)) }
}
