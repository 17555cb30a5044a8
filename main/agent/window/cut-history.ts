import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isDataPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { ModelMessage } from 'ai'
import type { FittingInput } from '../contracts.ts'
import { cappedOutput, cappedText, withCarriedResultsCapped } from './clearing/carried-results.ts'
import { clearedInput, renderedOutput } from './clearing/rendered-results.ts'
import { keptAfterCut, recordRollover, summaryIn } from './rollover.ts'
import { estimatedTokens, textTokens } from '../../base/turns/tokens.ts'

/** What a cut has to free, as a share of the room: a smaller one would soon be followed by the next. */
const MIN_FREED_FRACTION = 0.2
/** Of a request that was too long for a window that nobody knows, this much may fit. */
const ROOM_AFTER_REFUSAL = 0.6

type Cutting = FittingInput & {
  /** The request as it would go out. */
  messages: readonly ModelMessage[]
  /** About how many tokens it holds. */
  size: number
  /** The provider turned it away. */
  isRefused: boolean
  /** Absent where nobody knows the window. */
  usableTokens: number | undefined
}

/** Ends what is sent of the history here, with the model's summary of it. Answers whether it did. */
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
  // A reply that failed before it said anything has no step to carry on with; the one before it may.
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
  // What a request holds beside its messages counts too.
  const beside = Math.max(0, given.size - whole)
  // One whose cut could not be written is not asked for, and paid for, again.
  const asked = summaryIn(newest) ? undefined : fittingForSummary(messages, room - beside)
  const summary = summaryIn(newest) ?? (asked && (await summarize?.(asked)))
  if (signal.aborted) return false
  return Boolean(await recordRollover({ chatId, history, model: model.canonicalId, sessionId, summary, usable: usableTokens }))
}

const saidNothing = ({ metadata, parts, role }: SessionMessage) =>
  role === 'assistant' && metadata.error !== undefined && parts.every((part) => isDataPart(part) || part.type === 'step-start')

/**
 * The conversation small enough to be asked about: its texts cut shorter and shorter, and then its beginning left out. Nothing
 * where none of it fits.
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
  // Results without their calls are refused.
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

/** About how many tokens messages are, where nobody measured them. */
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
