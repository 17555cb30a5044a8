import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { recordActivity, type RequestCall } from '@tesselwick/workspace/lib/activity/requests/record-activity.ts'
import { z } from 'zod'
import { internalURL } from '../proxy/addresses.ts'
import { getInternalKey } from '../server/internal-key.ts'
import { getWorkspaceServerURL } from '../server/server-url.ts'

// A decision model answers small typed questions with a probability or a choice. Only some people can use one, so features must work
// without it and may only be improved by its answers.

/** By kind of connection, in order of preference: the models to try, and the path of the API. */
const DECISION_MODELS: Partial<Record<AIProviderType, { models: readonly string[]; path: string }>> = {
  openrouter: { models: ['typesafe/jev-1.13', 'typesafe/jev-1.14'], path: 'alpha/decisions' },
  tesselwick: { models: ['tesselwick/decide'], path: 'decisions' },
}
const ASKED_FIRST: readonly AIProviderType[] = ['openrouter', 'tesselwick']
const UNREACHABLE_FOR_MS = 60_000

const DecisionQuestionSchema = z.object({
  type: z.enum(['noul', 'choice']),
  /** One sentence. */
  instructions: z.string(),
  criteria: z.record(z.string(), z.string()).optional(),
})
export const DecisionBodySchema = z.object({
  state: z.record(z.string(), z.unknown()),
  questions: z.record(z.string(), DecisionQuestionSchema),
})
export type DecisionBody = z.infer<typeof DecisionBodySchema>

const DecisionResponseSchema = z.object({
  /** `noul` is the probability of yes; `choice` the chosen key. */
  answers: z.record(z.string(), z.looseObject({ noul: z.number().optional(), choice: z.string().optional() })),
  model: z.string().optional(),
  usage: z.looseObject({ input_tokens: z.number().optional() }).optional(),
})
export type DecisionResponse = z.infer<typeof DecisionResponseSchema>

class DecisionRequestError extends Error {
  override name = 'DecisionRequestError'
  readonly status: number
  constructor(message: string, status: number) {
    super(message)
    this.status = status
  }
}

/** By a monotonic clock, so that setting the clock back doesn't prolong it. */
let unreachableUntil = 0

const decisionModelFor = ({ type }: AIProviderConfig) => DECISION_MODELS[type]?.models[0] ?? null

/** The connections that can reach a decision model, in order of preference. */
const decisionConfigs = (configs: readonly AIProviderConfig[]): AIProviderConfig[] =>
  ASKED_FIRST.flatMap((type) => configs.filter((config) => config.type === type))

/** Whether a question would be sent at all. */
export const decisionModelAvailable = (configs: readonly AIProviderConfig[]): boolean =>
  decisionConfigs(configs).length > 0 && performance.now() >= unreachableUntil

type Request = { body: DecisionBody; config: AIProviderConfig; signal?: AbortSignal; workspaceServerURL: string }

async function requestDecision({ body, config, signal, workspaceServerURL }: Request): Promise<unknown> {
  const { models, path } = DECISION_MODELS[config.type] ?? { models: [], path: '' }
  let failure = new DecisionRequestError(`The decision model is not available via ${config.type}`, 404)
  for (const model of models) {
    const response = await fetch(`${internalURL({ config, workspaceServerURL })}/${path}`, {
      method: 'POST',
      body: JSON.stringify({ ...body, model }),
      headers: { Authorization: `Bearer ${getInternalKey()}`, 'Content-Type': 'application/json' },
      signal,
    })
    if (response.ok) return response.json()
    const { status } = response
    const said = startOfText(await response.text(), 300)
    failure = new DecisionRequestError(`Decision request for ${model} via ${config.type} failed (${status}): ${said}`, status)
    // The provider may not know this model. After any other refusal, the next model would be refused too.
    if (status !== 400 && status !== 404) break
  }
  throw failure
}

type Ask = {
  body: DecisionBody
  configs: readonly AIProviderConfig[]
  activity: Omit<RequestCall, 'connection' | 'kind'>
  signal?: AbortSignal
}
type Decision = { ms: number; provider: AIProviderType; response: DecisionResponse }

/** Returns undefined if no connection can be asked. Throws if all of them failed. */
export async function askDecisionModel({ activity, body, configs, signal }: Ask): Promise<Decision | undefined> {
  if (!decisionModelAvailable(configs)) return undefined
  const failures: string[] = []
  let isRequestAtFault = false
  for (const config of decisionConfigs(configs)) {
    const [startedAt, start] = [Date.now(), performance.now()]
    const call: RequestCall = { ...activity, connection: config, kind: 'decision' }
    const entry = () => ({ durationMs: performance.now() - start, modelRequested: decisionModelFor(config), startedAt })
    try {
      const answer = await requestDecision({ body, config, signal, workspaceServerURL: getWorkspaceServerURL() })
      const response = DecisionResponseSchema.parse(answer)
      unreachableUntil = 0
      const inputTokens = response.usage?.input_tokens ?? null
      recordActivity(call, { ...entry(), inputTokens, modelServed: response.model ?? null, status: 'finished' })
      return { ms: Math.round(performance.now() - start), provider: config.type, response }
    } catch (thrown) {
      const error = messageOf(thrown)
      recordActivity(call, { ...entry(), error, status: signal?.aborted ? 'stopped' : 'failed' })
      if (signal?.aborted) throw thrown
      isRequestAtFault ||= thrown instanceof DecisionRequestError && thrown.status === 400
      failures.push(error)
    }
  }
  if (!isRequestAtFault) unreachableUntil = performance.now() + UNREACHABLE_FOR_MS
  throw new Error(`No provider answered:\n${failures.join('\n')}`)
}
