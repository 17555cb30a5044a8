import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { chatDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isTooLongForGood } from '@tesselwick/workspace/lib/session-message/error-words.ts'
import { textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { WebSearchInputSchema, WebSearchOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/web.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { noteReportedContextLength } from '@tesselwick/ai-gateway/lib/reported-context.ts'
import type { FittedMessages, FittingInput, WindowFitting } from '../contracts.ts'
import { budgetNote, computeContextBudget, effectiveContextLength, measuredOccupancy, usableTokensOf } from './budget.ts'
import { withCarriedResultsCapped } from './clearing/carried-results.ts'
import { clearedThroughIn, clearOldToolResults, withRecordedClearing } from './clearing/clear-old-results.ts'
import { lastMeasuredIn } from './clearing/next-clearing.ts'
import { cutHistory, requestTokens } from './cut-history.ts'
import { handOffStepIn } from '../notes/hand-off.ts'
import { agentHandoffNotesPath } from './handoff-notes.ts'
import { fitMedia } from './media/fit-media.ts'
import { mediaIn, sinceAccepted, standingRefusals } from './media/request-media.ts'
import { removeCrossModelReasoningDetails, sealedThoughtsRefusedIn, withNormalizedToolCallIds } from './past-models.ts'
import { keptAfterCut, rolloverNote, withRolloverDecision } from './rollover.ts'
import { textTokens } from '../../base/turns/tokens.ts'

// Fits a session's requests into its model's window. What is left out is recorded in the session first. So the same records always give the
// same request, and each request begins like the one before until the next cut.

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
  const isRefused = !given.wasCut && wasTooLong(past, model)
  const usableTokens = usableOf(model)
  const kept = boundary ? keptAfterCut(given.history, boundary.id, usableTokens) : given.history
  const own = removeCrossModelReasoningDetails({ messages: kept, model, refused: sealedThoughtsRefusedIn(past) }).messages
  // Measurements from before the cut say nothing about what is sent now.
  const history = own.map((message) => (boundary && message.id <= boundary.id ? withoutUsage(message) : message))
  const carried = boundary?.role === 'assistant' ? history.find(({ id }) => id === boundary.id) : undefined
  // In these two messages, search results are not sent as they were returned.
  const notWhole = new Set([carried?.id, handOffStepIn(history)?.id])
  const converted = async (clearedThrough: SessionMessage['id'] | undefined) =>
    withCarriedResultsCapped({
      carried,
      modelMessages: await convert(markRepeatSearchSources(history, clearedThrough, notWhole)),
      usableTokens,
    })

  const cleared = await clearOldToolResults({ chatId, convert: converted, messages: history, model, readOnly, sessionId, usableTokens })
  const clearedThrough = clearedThroughIn(history)
  const shaped =
    cleared?.messages ?? withRecordedClearing({ clearedThrough, messages: history, modelMessages: await converted(clearedThrough) })

  const recorded = await ChatReads.history({ chatId, sessionId })
  const { media, messages } = await fitMedia({
    messages: withNormalizedToolCallIds(shaped, model),
    model,
    refused: standingRefusals(recorded.ok ? recorded.value : past, model),
    renderedIn: chatDir(chatId),
    signal,
  })
  if (!readOnly) {
    const projected = cleared?.projected
    const size = projected === undefined ? requestTokens(messages) : projected + wordsSinceMeasured(history)
    const hasNothingToClear = cleared?.summaryDue ?? false
    const window = effectiveContextLength(model)
    if (await cutHistory({ ...given, hasNothingToClear, history, isRefused, messages, size, usableTokens, window })) return 'cut'
  }
  const budget = computeContextBudget({
    contextLength: effectiveContextLength(model),
    modelId: model.canonicalId,
    occupancy: measuredOccupancy(history),
  })
  const isLow = budget.status === 'warn' || budget.status === 'exhausted'
  const closing = isLow && !readOnly ? budgetNote(budget, await agentHandoffNotesPath(chatId, sessionId)) : undefined
  const untried = new Set(media?.sent.length ? await mediaIn(await given.convert(sinceAccepted(history, model))) : [])
  return {
    messages: messages.slice(),
    notes: boundary ? [await rolloverNote({ chatId, sessionId }, past.slice(0, past.indexOf(boundary) + 1), usableTokens)] : [],
    ...(closing && { closing }),
    ...(media && { media: { ...media, untried: media.sent.filter((digest) => untried.has(digest)) } }),
  }
}

function withoutUsage(message: SessionMessage): SessionMessage {
  if (!message.metadata.usage) return message
  const { usage: _, ...metadata } = message.metadata
  return { ...message, metadata }
}

/** Estimates what the person wrote since the last measured request, which the projection doesn't include. */
function wordsSinceMeasured(history: readonly SessionMessage[]): number {
  const since = history.slice(lastMeasuredIn(history) + 1)
  return since.reduce((sum, message) => sum + (message.role === 'user' ? textTokens(textForMessage(message)) : 0), 0)
}

type Shown = { position: number; query: string }

/**
 * Marks each excerpt that repeats an earlier search in the same request word for word. It is then sent as a pointer to that search. Cleared
 * results don't count as earlier searches. `notWhole` names messages whose results may be incomplete.
 */
function markRepeatSearchSources(
  messages: readonly SessionMessage[],
  clearedThrough: MessageId | undefined,
  notWhole: ReadonlySet<MessageId | undefined> = new Set(),
): readonly SessionMessage[] {
  const shown = new Map<string, Shown>()
  return messages.map((message) => {
    if (message.role === 'session-context' || notWhole.has(message.id)) return message
    if (clearedThrough !== undefined && message.id <= clearedThrough) return message
    const parts = message.parts.map((part) => withMarks(part, shown))
    return parts.some((part, index) => part !== message.parts[index]) ? { ...message, parts } : message
  })
}

function withMarks(part: SessionMessagePart, shown: Map<string, Shown>): SessionMessagePart {
  if (!isToolPart(part) || part.type !== 'tool-web_search' || part.state !== 'output-available') return part
  const output = WebSearchOutputSchema.safeParse(part.output).data
  if (output?.state !== 'success' || output.results.kind !== 'excerpts') return part
  const query = WebSearchInputSchema.safeParse(part.input).data?.query ?? ''
  let isMarked = false
  const sources = output.results.sources.map((source, index) => {
    const key = `${source.url}\n${source.text}`
    const sameAs = shown.get(key)
    if (!sameAs) {
      shown.set(key, { position: index + 1, query })
      return source
    }
    isMarked = true
    return { ...source, sameAs }
  })
  return isMarked ? { ...part, output: { ...output, results: { ...output.results, sources } } } : part
}

/** How providers mention the window's size in a refusal: "maximum context length is 8192 tokens", "9000 tokens > 8192 maximum". */
const WINDOW_PATTERNS = [
  /\b(?:context (?:length|size|window)|tokens allowed)(?: of| is|:)? ?\(?(\d[\d,]{2,})\b/i,
  /> ?(\d[\d,]{2,}) maximum/i,
]

/**
 * Whether the provider refused the session's last request to this model as too long. Remembers the window's size if the refusal mentions
 * it, because it may have been unknown or wrong.
 */
function wasTooLong(messages: readonly SessionMessage[], model: AIGatewayModel): boolean {
  const { aiGatewayModel: asked, error, modelId } = messages.findLast(({ role }) => role === 'assistant')?.metadata ?? {}
  // If the app said so itself, the person is trying again, and the provider may accept more by now.
  if (error?.classification !== 'context-overflow' || isTooLongForGood(error) || modelId !== model.canonicalId) return false
  const told = WINDOW_PATTERNS.map((pattern) => pattern.exec(error.message)?.[1]).find((found) => found !== undefined)
  const isSameOffer = asked?.params?.providerConfigId === model.params.providerConfigId
  if (told !== undefined && isSameOffer) noteReportedContextLength(model, Number(told.replaceAll(',', '')))
  return true
}
