import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { CHARACTERS_PER_TOKEN } from '../../../base/turns/tokens.ts'
import { answeredCalls, clearedInput, type ClearableResult } from './rendered-results.ts'

/** How much room clearing one call would free. */
export type Saving = { messageId: MessageId; tokens: number }
type Clearing = { results: number; through: MessageId }

// After each clearing, the provider has to read the request again from the first cleared message on. So clear a lot at once.
export const CLEAR_FROM_FRACTION = 0.8
const CLEAR_TO_FRACTION = 0.5
const MIN_CLEARED_FRACTION = 0.1
const KEPT_NEWEST_RESULTS = 3
const PLACEHOLDER_TOKENS = 90

/** Returns the prompt size to stay below: where the model gets more expensive, or where its window ends. */
export function clearingStepOf({ pricing }: AIGatewayModel, usableTokens: number | undefined): number | undefined {
  const steps = [pricing?.higherPriceFromPromptTokens, usableTokens].filter((step) => step !== undefined)
  return steps.length ? Math.min(...steps) : undefined
}

/** Returns the index of the latest reply whose request was measured, or -1. Servers that don't measure may report 0. */
export const lastMeasuredIn = (messages: readonly SessionMessage[]): number =>
  messages.findLastIndex(
    ({ metadata: { usage }, role }) => role === 'assistant' && Number.isFinite(usage?.inputTokens) && usage?.inputTokens !== 0,
  )

/** Estimates the tokens in the next request from what the model measured last. */
export function projectedPromptTokens({
  messages,
  model,
  tokensOf,
}: {
  messages: readonly SessionMessage[]
  /** The model's canonical id. */
  model: string
  /** Returns the tokens that a call's result takes, by its key. */
  tokensOf: (key: string) => number
}): number | undefined {
  const measured = lastMeasuredIn(messages)
  const { modelId, usage } = messages[measured]?.metadata ?? {}
  if (usage?.inputTokens === undefined || modelId !== model) return undefined
  const since = new Set(messages.slice(measured).map(({ id }) => id))
  const results = answeredCalls(messages).reduce((sum, { key, messageId }) => sum + (since.has(messageId) ? tokensOf(key) : 0), 0)
  return usage.inputTokens + (usage.outputTokens ?? 0) + results
}

/** Returns what could be freed, oldest call first. */
export function savings(
  messages: readonly SessionMessage[],
  results: readonly ClearableResult[],
  tokensOf: (key: string) => number,
): Saving[] {
  const clearable = new Set(results.map(({ toolCallId }) => toolCallId))
  return answeredCalls(messages).flatMap(({ key, messageId, part }) => {
    const ofResult = clearable.has(key) ? tokensOf(key) - PLACEHOLDER_TOKENS : 0
    const tokens = ofResult + Math.floor((clearedInput(part.input)?.characters ?? 0) / CHARACTERS_PER_TOKEN)
    return tokens > 0 ? { messageId, tokens } : []
  })
}

/** Returns what to clear now, in whole messages. Returns nothing while there is room, or if too little could be freed. */
export function nextToolResultClearing({
  clearedThrough,
  projected,
  savings: all,
  step,
}: {
  clearedThrough: MessageId | undefined
  projected: number
  savings: readonly Saving[]
  step: number
}): Clearing | undefined {
  if (projected < step * CLEAR_FROM_FRACTION) return undefined
  const open = all.filter(({ messageId }) => clearedThrough === undefined || messageId > clearedThrough)
  if (open.length <= KEPT_NEWEST_RESULTS) return undefined
  const keptFrom = open.at(-KEPT_NEWEST_RESULTS)!.messageId
  const wanted = projected - step * CLEAR_TO_FRACTION
  let freed = 0
  let results = 0
  let through: MessageId | undefined
  for (const { messageId, tokens } of open) {
    if (messageId >= keptFrom || (freed >= wanted && messageId !== through)) break
    freed += tokens
    results++
    through = messageId
  }
  return through !== undefined && freed >= step * MIN_CLEARED_FRACTION ? { results, through } : undefined
}
