import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { chatDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import type { FittedMessages, FittingInput, WindowFitting } from '../contracts.ts'
import { budgetNote, computeContextBudget, effectiveContextLength, occupancyIn, usableTokensOf } from './budget.ts'
import { withCarriedResultsCapped } from './clearing/carried-results.ts'
import { clearedThroughIn, clearOldToolResults, withRecordedClearing } from './clearing/clear-old-results.ts'
import { lastMeasuredIn } from './clearing/next-clearing.ts'
import { markRepeatSearchSources } from './clearing/repeat-searches.ts'
import { cutHistory, requestTokens } from './cut-history.ts'
import { handOffStepIn } from '../notes/hand-off.ts'
import { agentHandoffNotesPath } from './handoff-notes.ts'
import { fitMedia } from './media/fit-media.ts'
import { standingRefusals } from './media/request-media.ts'
import { removeCrossModelReasoningDetails, sealedThoughtsRefusedIn, withNormalizedToolCallIds } from './past-models.ts'
import { keptAfterCut, rolloverNote, withRolloverDecision } from './rollover.ts'
import { textTokens } from './tokens.ts'
import { wasTooLong } from './too-long.ts'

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
  const isRefused = wasTooLong(past, model)
  const usableTokens = usableOf(model)
  const kept = boundary ? keptAfterCut(given.history, boundary.id, usableTokens) : given.history
  const own = removeCrossModelReasoningDetails({ messages: kept, model, refused: sealedThoughtsRefusedIn(past) }).messages
  // What was measured before the cut says nothing of what is sent after it.
  const history = own.map((message) => (boundary && message.id <= boundary.id ? withoutUsage(message) : message))
  const carried = boundary?.role === 'assistant' ? history.find(({ id }) => id === boundary.id) : undefined
  // Neither is sent as the search returned it.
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

  const { media, messages } = await fitMedia({
    messages: withNormalizedToolCallIds(shaped, model),
    model,
    refused: standingRefusals(past),
    renderedIn: chatDir(chatId),
    signal,
  })
  if (!readOnly) {
    const projected = cleared?.projected
    const size = projected === undefined ? requestTokens(messages) : projected + wordsSinceMeasured(history)
    const isDue = isRefused || cleared?.summaryDue || size >= (usableTokens ?? Infinity)
    if (isDue && (await cutHistory({ ...given, history, isRefused, messages, size, usableTokens }))) return 'cut'
  }
  const budget = computeContextBudget({
    contextLength: effectiveContextLength(model),
    modelId: model.canonicalId,
    occupancy: occupancyIn(history),
  })
  const isLow = budget.status === 'warn' || budget.status === 'exhausted'
  const closing = isLow && !readOnly ? budgetNote(budget, await agentHandoffNotesPath(chatId, sessionId)) : undefined
  return {
    messages: messages.slice(),
    notes: boundary ? [await rolloverNote({ chatId, sessionId }, past.slice(0, past.indexOf(boundary) + 1), usableTokens)] : [],
    ...(closing && { closing }),
    ...(media && { media }),
  }
}

function withoutUsage(message: SessionMessage): SessionMessage {
  if (!message.metadata.usage) return message
  const { usage: _, ...metadata } = message.metadata
  return { ...message, metadata }
}

/** What the person wrote since a request was last measured: no projection counts it. */
function wordsSinceMeasured(history: readonly SessionMessage[]): number {
  const since = history.slice(lastMeasuredIn(history) + 1)
  return since.reduce((sum, message) => sum + (message.role === 'user' ? textTokens(textForMessage(message)) : 0), 0)
}
