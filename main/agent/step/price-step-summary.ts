import type { CaptureException } from '@tesselwick/shared/logger.ts'
import { generateText, type LanguageModelUsage, type ModelMessage } from 'ai'
import type { ModelTelemetry, Summary, TurnRequest } from '../contracts.ts'
import { TRANSIENT } from '../../providers/claude/continuation/request-view.ts'
import type { ModelClient } from '../../providers/clients/client-maker.ts'

const SUMMARY_MAX_OUTPUT_TOKENS = 8000
const MIN_SUMMARY_CHARS = 200
/** Retries are worth it: without a summary, the agent would forget all of its work. */
const MAX_RETRIES = 2

const SUMMARY_INSTRUCTION = `Pause the work and sum this conversation up for yourself: what came before will soon no longer be sent to you, except for the user's own messages.

Write down what you need to carry on without a gap: what the user wants and every wish they voiced about how; what was decided and why; what is done, with the paths and addresses that matter; what was tried and failed; what is left, and the very next step. Keep names, numbers and paths exactly as they are.

Answer with the summary alone. Don't call a tool and don't carry on with the work.`

const RETRY_INSTRUCTION = `${SUMMARY_INSTRUCTION}

Your answer must be plain text, at least a few paragraphs long. A tool call can't be run now.`

export const CUT_OFF_NOTE = '(This summary reached the limit on its length and ends here.)'

type Asked = Pick<TurnRequest, 'headers' | 'providerOptions' | 'tools'> & {
  activity?: ModelTelemetry
  captureException: CaptureException
  /** The messages of the request, as they would be sent. */
  messages: ModelMessage[]
  model: ModelClient
  signal: AbortSignal
}

/** Asks the model to summarize the conversation that a request would send. Reuses that request's cached prefix. */
export async function summarizeBeforePriceStep({
  activity,
  captureException,
  messages,
  signal,
  ...request
}: Asked): Promise<Summary | undefined> {
  const ask = (instruction: string) =>
    generateText({
      ...request,
      abortSignal: signal,
      allowSystemInMessages: true,
      maxOutputTokens: SUMMARY_MAX_OUTPUT_TOKENS,
      maxRetries: MAX_RETRIES,
      messages: [...messages, { role: 'user', content: instruction, providerOptions: TRANSIENT }],
      telemetry: activity,
    })
  try {
    const first = await ask(SUMMARY_INSTRUCTION)
    const used = isSummary(first) ? first : await ask(RETRY_INSTRUCTION)
    if (!isSummary(used)) return undefined
    const summary = used.finishReason === 'length' ? `${used.text.trim()}\n\n${CUT_OFF_NOTE}` : used.text.trim()
    const counts = countsOf(used.usage)
    const usage = used === first ? counts : addedCounts(countsOf(first.usage), counts)
    return { summary, usage: { ...usage, raw: used.usage.raw } }
  } catch (error) {
    // An aborted step also ends this request, which is not an error.
    if (!signal.aborted) captureException(error, { area: 'price-step-summary' })
    return undefined
  }
}

type Answer = { text: string; toolCalls: readonly unknown[] }

/** A summary that was cut off is still useful. A reply that continues the work is not a summary. */
const isSummary = ({ text, toolCalls }: Answer) => !toolCalls.length && text.trim().length >= MIN_SUMMARY_CHARS

const countsOf = ({ inputTokenDetails, inputTokens, outputTokens }: LanguageModelUsage) => ({
  cacheReadTokens: inputTokenDetails.cacheReadTokens,
  cacheWriteTokens: inputTokenDetails.cacheWriteTokens,
  inputTokens,
  outputTokens,
})
type Counts = ReturnType<typeof countsOf>

function addedCounts(one: Counts, other: Counts): Counts {
  const sum = (field: keyof Counts) => (one[field] ?? 0) + (other[field] ?? 0)
  return {
    cacheReadTokens: sum('cacheReadTokens'),
    cacheWriteTokens: sum('cacheWriteTokens'),
    inputTokens: sum('inputTokens'),
    outputTokens: sum('outputTokens'),
  }
}
