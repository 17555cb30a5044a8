import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isDataPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { ModelMessage } from 'ai'
import type { FittingInput } from '../contracts.ts'
import { cappedOutput, cappedText, withCarriedResultsCapped } from './clearing/carried-results.ts'
import { clearedInput, renderedOutput } from './clearing/rendered-results.ts'
import { keptAfterCut, recordRollover, rolloverSummaryIn } from './rollover.ts'
import { estimatedTokens, textTokens } from '../../base/turns/tokens.ts'

/** The least that a cut must free, as a share of the room. After a smaller cut, the next would soon be due. */
const MIN_FREED_FRACTION = 0.2
/** If the size of the window is unknown, assume that this share of a refused request will fit. */
const ROOM_AFTER_REFUSAL = 0.6

type Cutting = FittingInput & {
  /** The request as it would be sent. */
  messages: readonly ModelMessage[]
  /** The estimated number of tokens in the request. */
  size: number
  /** Whether the provider refused the request as too long. */
  isRefused: boolean
  /** Undefined if the size of the window is unknown. */
  usableTokens: number | undefined
}

/** Cuts the history after its newest message and replaces it by the model's summary. Returns whether it did. */
export async function cutHistory({
  chatId,
  convert,
  isRefused,
  messages,
  model,
  sessionId,
  signal,
  summarize,
  usableTokens,
  ...given
}: Cutting) {
  // Skip replies that failed before they said anything. The step before them can be continued.
  const history = given.history.slice(0, given.history.findLastIndex((message) => !saidNothing(message)) + 1)
  const newest = history.at(-1)
  if (!newest) return false
  const whole = requestTokens(messages)
  const room = Math.min(usableTokens ?? Infinity, isRefused ? whole * ROOM_AFTER_REFUSAL : Infinity)
  const left = withCarriedResultsCapped({
    carried: newest.role === 'assistant' ? newest : undefined,
    modelMessages: await convert(keptAfterCut(history, newest.id, usableTokens)),
    usableTokens,
  })
  if (whole - requestTokens(left) < room * MIN_FREED_FRACTION) return false
  // Leave room for the rest of the request, too.
  const beside = Math.max(0, given.size - whole)
  // If a cut couldn't be written last time, its summary is still there and needn't be paid for again.
  const asked = rolloverSummaryIn(newest) ? undefined : fittingForSummary(messages, room - beside)
  const summary = rolloverSummaryIn(newest) ?? (asked && (await summarize?.(asked)))
  if (signal.aborted) return false
  return Boolean(await recordRollover({ chatId, history, model: model.canonicalId, sessionId, summary, usable: usableTokens }))
}

const saidNothing = ({ metadata, parts, role }: SessionMessage) =>
  role === 'assistant' && metadata.error !== undefined && parts.every((part) => isDataPart(part) || part.type === 'step-start')

/**
 * Shrinks the conversation until the model can be asked to summarize it. First shortens its texts more and more, then drops its beginning.
 * Returns nothing if not even that fits.
 */
function fittingForSummary(messages: readonly ModelMessage[], room: number): ModelMessage[] | undefined {
  let capped = messages.slice()
  for (const limit of [8000, 2000, 500]) {
    if (requestTokens(capped) <= room) return capped
    capped = messages.map((message) => cappedMessage(message, limit))
  }
  const system = capped.filter(({ role }) => role === 'system')
  const said = capped.filter(({ role }) => role !== 'system')
  let left = room - requestTokens(system)
  let from = said.length
  while (from > 0 && (left -= requestTokens([said[from - 1]])) >= 0) from--
  // Providers refuse results without their calls.
  while (said.at(from)?.role === 'tool') from++
  return from < said.length ? [...system, ...said.slice(from)] : undefined
}

function cappedMessage(message: ModelMessage, limit: number): ModelMessage {
  if (message.role === 'system') return message
  if (typeof message.content === 'string') return { ...message, content: cappedText(message.content, limit) } as ModelMessage
  const content = message.content.map((part) => {
    if (part.type === 'tool-result') return { ...part, output: cappedOutput(part.output, limit) }
    if (part.type === 'tool-call') return { ...part, input: clearedInput(part.input)?.input ?? part.input }
    return part.type === 'text' ? { ...part, text: cappedText(part.text, limit) } : part
  })
  return { ...message, content } as ModelMessage
}

/** Estimates the tokens in messages that no provider has measured. */
export function requestTokens(messages: readonly ModelMessage[]): number {
  return messages.reduce((sum, { content }) => {
    if (typeof content === 'string') return sum + textTokens(content)
    return content.reduce((inMessage, part) => {
      if (part.type === 'tool-result') return inMessage + estimatedTokens(renderedOutput(part.output))
      if (part.type === 'tool-call') return inMessage + textTokens(JSON.stringify(part.input) ?? '')
      if (part.type === 'text' || part.type === 'reasoning') return inMessage + textTokens(part.text)
      return inMessage + estimatedTokens({ files: 1, text: '' })
    }, sum)
  }, 0)
}
