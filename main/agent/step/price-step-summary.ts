import { APICallError, generateText, type LanguageModelUsage, type ModelMessage } from 'ai'
import type { ModelTelemetry, Summarize, TurnRequest } from '../contracts.ts'
import { TRANSIENT } from '../../providers/claude/continuation/request-view.ts'
import type { ModelClient } from '../../providers/clients/client-maker.ts'

const SUMMARY_MAX_OUTPUT_TOKENS = 8000
const MIN_SUMMARY_CHARS = 200

const SUMMARY_INSTRUCTION = `Pause the work and sum this conversation up for yourself: what came before will soon no longer be sent to you, except for the user's own messages.

Write down what you need to carry on without a gap: what the user wants and every wish they voiced about how; what was decided and why; what is done, with the paths and addresses that matter; what was tried and failed; what is left, and the very next step. Keep names, numbers and paths exactly as they are.

Answer with the summary alone. Don't call a tool and don't carry on with the work.`

const RETRY_INSTRUCTION = `${SUMMARY_INSTRUCTION}

Your answer must be plain text, at least a few paragraphs long. A tool call can't be run now.`

export const CUT_OFF_NOTE = '(This summary reached the limit on its length and ends here.)'

type Asked = Pick<TurnRequest, 'headers' | 'providerOptions' | 'tools'> & {
  activity?: ModelTelemetry
  /** The messages of the request, as they would be sent. */
  messages: ModelMessage[]
  model: ModelClient
  signal: AbortSignal
}

/**
 * Asks the model to summarize the conversation that a request would send. Reuses that request's cached prefix. A failure is the step's own,
 * which waits and tries again.
 */
export async function summarizeBeforePriceStep({ activity, messages, signal, ...request }: Asked): ReturnType<Summarize> {
  const ask = async (instruction: string) => {
    const send = (limit: { maxOutputTokens?: number }) =>
      generateText({
        ...request,
        ...limit,
        abortSignal: signal,
        allowSystemInMessages: true,
        maxRetries: 0,
        messages: [...messages, { role: 'user', content: instruction, providerOptions: TRANSIENT }],
        telemetry: activity,
      })
    try {
      return await send({ maxOutputTokens: SUMMARY_MAX_OUTPUT_TOKENS })
    } catch (error) {
      // Some models can't write as much, and some servers count the limit towards the window.
      if (APICallError.isInstance(error) && error.statusCode === 400) return send({})
      throw error
    }
  }
  const first = await ask(SUMMARY_INSTRUCTION)
  const second = isSummary(first) ? undefined : await ask(RETRY_INSTRUCTION)
  const isShort = second !== undefined && !isSummary(second)
  const used = second && (!isShort || second.text.length > first.text.length) ? second : first
  const summary = used.finishReason === 'length' ? `${used.text.trim()}\n\n${CUT_OFF_NOTE}` : used.text.trim()
  const usage = second ? addedCounts(countsOf(first.usage), countsOf(second.usage)) : countsOf(first.usage)
  return { ...(isShort && { isShort }), summary, usage: { ...usage, raw: used.usage.raw } }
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
