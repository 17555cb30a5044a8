import { classifyProviderError } from '@tesselwick/ai-gateway/lib/provider-failure/classify-provider-error.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isDataPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { opensTurn } from '@tesselwick/workspace/lib/transcript/turns/opener.ts'
import type { ModelMessage } from 'ai'
import type { FittingInput, Summarize, Summary } from '../contracts.ts'
import { cappedOutput, cappedText, withCarriedResultsCapped } from './clearing/carried-results.ts'
import { clearedInput, renderedOutput } from './clearing/rendered-results.ts'
import { keptAfterCut, recordRollover, rolloverSummaryIn } from './rollover.ts'
import { estimatedTokens, textTokens } from '../../base/turns/tokens.ts'

/** The request can't be made short enough for the model, so it isn't sent. */
export class TooLongError extends Error {}

/** The least that a cut must free, as a share of the room. After a smaller cut, the next would soon be due. */
const MIN_FREED_FRACTION = 0.2
/** If the size of the window is unknown, assume that this share of a refused request will fit. */
const ROOM_AFTER_REFUSAL = 0.6
/** Sizes are estimated rather high, so only a request that seems this many times as large as the window surely doesn't fit. */
const SURELY_TOO_LONG = 1.5

type Size = {
  /** The estimated number of tokens in the request. */
  size: number
  /** Whether old results would have to be cleared, but none are left that are worth it. */
  hasNothingToClear: boolean
  /** Whether the provider refused the request as too long. */
  isRefused: boolean
  /** How much a conversation may take of the window. Undefined if the size of the window is unknown, like `window`. */
  usableTokens: number | undefined
  window: number | undefined
}
type Cutting = FittingInput &
  Size & {
    /** The request as it would be sent. */
    messages: readonly ModelMessage[]
  }

/**
 * Decides what happens to a request that may be too long. This is the only place that does. `sizeAfterCut` is its size if the history were
 * cut, or undefined if there is nothing to cut.
 */
async function verdictOn(
  { hasNothingToClear, isRefused, size, usableTokens = Infinity, window = Infinity }: Size,
  sizeAfterCut: () => Promise<number | undefined>,
): Promise<'send' | 'cut' | 'too-long'> {
  if (!isRefused && !hasNothingToClear && size < usableTokens) return 'send'
  const after = (await sizeAfterCut()) ?? Infinity
  const isWorthIt = size - after >= roomFor({ isRefused, size, usableTokens }) * MIN_FREED_FRACTION
  if (isWorthIt && after < window * SURELY_TOO_LONG) return 'cut'
  // A request that was never refused may still be accepted.
  return isRefused ? 'too-long' : 'send'
}

const roomFor = ({ isRefused, size, usableTokens = Infinity }: Pick<Size, 'isRefused' | 'size' | 'usableTokens'>) =>
  Math.min(usableTokens, isRefused ? size * ROOM_AFTER_REFUSAL : Infinity)

/**
 * Cuts the history after its newest message if the request is too long, and replaces it by the model's summary. Returns whether it did. If
 * the request for the summary fails, throws what it threw, and nothing is cut.
 */
export async function cutHistory({ messages, summarize, ...given }: Cutting): Promise<boolean> {
  const { boundary, chatId, convert, model, sessionId, signal, size, usableTokens } = given
  // Skip replies that failed before they said anything. The step before them can be continued.
  const history = given.history.slice(0, given.history.findLastIndex((message) => !saidNothing(message)) + 1)
  const newest = history.at(-1)
  const verdict = await verdictOn(given, async () => {
    if (!newest || newest.id === boundary?.id) return undefined
    const left = withCarriedResultsCapped({
      carried: newest.role === 'assistant' ? newest : undefined,
      modelMessages: await convert(keptAfterCut(history, newest.id, usableTokens)),
      usableTokens,
    })
    return size - (requestTokens(messages) - requestTokens(left))
  })
  if (verdict === 'too-long') throw new TooLongError('The request is too long for the model, and nothing more can be left out of it.')
  if (verdict === 'send' || !newest || !summarize) return false

  // Leave room for the rest of the request, such as the tools.
  const room = roomFor(given) - Math.max(0, size - requestTokens(messages))
  // If a cut couldn't be written last time, its summary is still there and needn't be paid for again.
  const summary = rolloverSummaryIn(newest) ?? (await summaryOf({ ...given, messages, room, summarize }))
  if (signal.aborted) return false
  return Boolean(await recordRollover({ chatId, history, model: model.canonicalId, sessionId, summary, usable: usableTokens }))
}

type Summing = Pick<FittingInput, 'past'> & { messages: readonly ModelMessage[]; room: number; summarize: Summarize }

/** Asks the model for a summary. If it has little to say, adds what is known without it. */
async function summaryOf({ messages, past, room, summarize }: Summing): Promise<Summary> {
  const asked = fittingForSummary(messages, room)
  if (!asked) return { summary: knownWithoutModel(past, messages, ''), usage: {} }
  try {
    const { isShort, summary, usage } = await summarize(asked)
    return { summary: isShort ? knownWithoutModel(past, messages, summary) : summary, usage }
  } catch (error) {
    if (classifyProviderError(error).kind !== 'context-overflow') throw error
    return summaryOf({ messages, past, room: Math.min(room, requestTokens(asked)) * ROOM_AFTER_REFUSAL, summarize })
  }
}

const LAST_RESULTS = 8
/** Limits each text of a summary that the model didn't write itself. */
const KNOWN_CHARACTERS = 1000

/** Describes a conversation by what began it, its last summary and its latest results. What the model itself said about it comes last. */
function knownWithoutModel(past: readonly SessionMessage[], messages: readonly ModelMessage[], said: string): string {
  const opener = past.find(opensTurn)
  const before = past.findLast((message) => rolloverSummaryIn(message) !== undefined)
  const results = messages.flatMap(({ content, role }) =>
    role === 'tool' ? content.flatMap((part) => (part.type === 'tool-result' ? [part] : [])) : [],
  )
  const texts = [
    ['The conversation began with these words of the user:', opener && textForMessage(opener)],
    ['An earlier summary:', before && rolloverSummaryIn(before)?.summary, KNOWN_CHARACTERS * LAST_RESULTS],
    ...results.slice(-LAST_RESULTS).map(({ output, toolName }) => [`A result of ${toolName}:`, renderedOutput(output).text] as const),
    ['Where you were:', said],
  ] as const
  return texts
    .flatMap(([heading, text, limit = KNOWN_CHARACTERS]) => (text?.trim() ? [`${heading}\n${cappedText(text.trim(), limit)}`] : []))
    .join('\n\n')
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
