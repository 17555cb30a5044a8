import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { chatDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { applyContextRollover } from '@tesselwick/workspace/lib/records/views/context-rollover.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isDataPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { ModelMessage } from 'ai'
import type { FittedMessages, FittingInput, WindowFitting } from '../contracts.ts'
import { budgetNote, computeContextBudget, effectiveContextLength, occupancyIn, usableTokensOf } from './budget.ts'
import { cappedOutput, withCarriedResultsCapped } from './clearing/carried-results.ts'
import { clearedThroughIn, clearOldToolResults, withRecordedClearing } from './clearing/clear-old-results.ts'
import { renderedOutput } from './clearing/rendered-results.ts'
import { markRepeatSearchSources } from './clearing/repeat-searches.ts'
import { agentHandoffNotesPath } from './handoff-notes.ts'
import { fitMedia } from './media/fit-media.ts'
import { standingRefusals } from './media/request-media.ts'
import { removeCrossModelReasoningDetails, withNormalizedToolCallIds } from './past-models.ts'
import { recordRollover, rolloverNote, withRolloverDecision } from './rollover.ts'
import { estimatedTokens, textTokens } from './tokens.ts'

// Holds the requests of a session to its model's window. What is left out is written into the session first: the same
// records always make the same request, and each request begins with the one before until the next cut.

export const windowFitting: WindowFitting = {
  async decide({ chatId, model, readOnly, sessionId }) {
    const session = await ChatReads.session({ chatId, sessionId })
    if (!session.ok) return
    await withRolloverDecision({ chatId, model: model.canonicalId, readOnly, session: session.value, usable: usableOf(model) })
  },
  fit,
}

const usableOf = (model: AIGatewayModel) => {
  const window = effectiveContextLength(model)
  return window === undefined ? undefined : usableTokensOf(window)
}

async function fit(given: FittingInput): Promise<FittedMessages | 'cut'> {
  const { boundary, chatId, convert, model, past, readOnly, sessionId, signal } = given
  const usableTokens = usableOf(model)
  const own = removeCrossModelReasoningDetails({ messages: given.history, model }).messages
  // What was measured before the cut says nothing of what is sent after it.
  const history = own.map((message) => (boundary && message.id <= boundary.id ? withoutUsage(message) : message))
  const carried = boundary?.role === 'assistant' ? history.find(({ id }) => id === boundary.id) : undefined
  const converted = async (clearedThrough: SessionMessage['id'] | undefined) =>
    withCarriedResultsCapped({ carried, modelMessages: await convert(markRepeatSearchSources(history, clearedThrough)) })

  const clearedBefore = clearedThroughIn(history)
  const modelMessages = await converted(clearedBefore)
  const clearing = { chatId, messages: history, model, modelMessages, readOnly, sessionId, usableTokens }
  const cleared = await clearOldToolResults(clearing)
  const clearedThrough = cleared?.clearedThrough ?? clearedBefore
  // A search that was cleared just now is no longer there to be pointed at.
  const shaped =
    cleared && clearedThrough === clearedBefore
      ? cleared.messages
      : withRecordedClearing({ clearedThrough, messages: history, modelMessages: await converted(clearedThrough) })

  const { media, messages } = await fitMedia({
    messages: withNormalizedToolCallIds(shaped),
    model,
    refused: standingRefusals(past),
    renderedIn: chatDir(chatId),
    signal,
  })
  if (!readOnly && usableTokens !== undefined) {
    const size = cleared?.projected ?? requestTokens(messages)
    const isDue = cleared?.summaryDue || size >= usableTokens || wasTooLong(past)
    if (isDue && (await cut({ ...given, history, messages, size, usableTokens }))) return 'cut'
  }
  const budget = computeContextBudget({
    contextLength: effectiveContextLength(model),
    modelId: model.canonicalId,
    occupancy: occupancyIn(history),
  })
  const isLow = budget.status === 'warn' || budget.status === 'exhausted'
  const closing = isLow && !readOnly ? budgetNote(budget, await agentHandoffNotesPath(chatId)) : undefined
  return {
    messages: messages.slice(),
    notes: boundary ? [await rolloverNote(chatId, boundary)] : [],
    ...(closing && { closing }),
    ...(media && { media }),
  }
}

/** What a cut has to free, as a share of the room: a smaller one would soon be followed by the next. */
const MIN_FREED_FRACTION = 0.2

type Cutting = FittingInput & { messages: readonly ModelMessage[]; size: number; usableTokens: number }

/** Ends what is sent of the history here, with the model's summary of it. Answers whether it did. */
async function cut({ chatId, convert, messages, model, sessionId, signal, size, summarize, usableTokens, ...given }: Cutting) {
  // A reply that failed before it said anything has no step to carry on with; the one before it may.
  const history = given.history.slice(0, given.history.findLastIndex((message) => !saidNothing(message)) + 1)
  const newest = history.at(-1)
  if (!newest) return false
  const narrowed = applyContextRollover({ messages: history, rolledOverAfterMessageId: newest.id })
  const left = withCarriedResultsCapped({
    carried: newest.role === 'assistant' ? newest : undefined,
    modelMessages: await convert(narrowed),
  })
  if (requestTokens(messages) - requestTokens(left) < usableTokens * MIN_FREED_FRACTION) return false
  const asked = fittingForSummary(messages, size, usableTokens)
  const summary = asked && (await summarize?.(asked))
  if (signal.aborted) return false
  return Boolean(await recordRollover({ chatId, history, model: model.canonicalId, sessionId, summary, usable: usableTokens }))
}

/** The conversation small enough to be asked about, with its results cut shorter and shorter. */
function fittingForSummary(messages: readonly ModelMessage[], size: number, usableTokens: number): ModelMessage[] | undefined {
  const whole = requestTokens(messages)
  // What a request holds beside its messages counts too.
  const fits = (some: readonly ModelMessage[]) => size - whole + requestTokens(some) <= usableTokens
  if (size <= usableTokens) return messages.slice()
  for (const limit of [8000, 2000, 500]) {
    const capped = messages.map((message): ModelMessage => {
      if (message.role !== 'tool') return message
      const content = message.content.map((part) =>
        part.type === 'tool-result' ? { ...part, output: cappedOutput(part.output, limit) } : part,
      )
      return { ...message, content }
    })
    if (fits(capped)) return capped
  }
  return undefined
}

const saidNothing = ({ metadata, parts, role }: SessionMessage) =>
  role === 'assistant' && metadata.error !== undefined && parts.every((part) => isDataPart(part) || part.type === 'step-start')

/** Whether the provider turned the last request away for its length. */
const wasTooLong = (messages: readonly SessionMessage[]) =>
  messages.findLast(({ role }) => role === 'assistant')?.metadata.error?.classification === 'context-overflow'

function withoutUsage(message: SessionMessage): SessionMessage {
  const { usage: _, ...metadata } = message.metadata
  return { ...message, metadata }
}

/** About how many tokens messages are, where nobody measured them. */
function requestTokens(messages: readonly ModelMessage[]): number {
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
