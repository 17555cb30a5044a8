import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { reportedContextLength } from '@tesselwick/ai-gateway/lib/reported-context.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { RequestNote } from '../contracts.ts'
import { lastMeasuredIn } from './clearing/next-clearing.ts'

// Computes how much of a model's context window a conversation takes, and tells the agent when it runs low.

/** Limits every model's context window, for testing long chats without filling a real one. */
const OVERRIDE_ENV_VAR = 'TESSELWICK_CONTEXT_LENGTH'
/** Reserved for the reply. */
const DEFAULT_CONTEXT_RESERVE_TOKENS = 16_000
/** Early enough for the agent to write notes before results are cleared and the conversation is cut. */
const WARN_AT_FRACTION = 0.75
const CONTEXT_PRIVATE = "This notice is between you and the app: don't mention it, or the room that is left, to the user."

type ContextBudget =
  | { status: 'unknown' }
  | {
      status: 'ok' | 'warn' | 'exhausted'
      usable: number
      occupied: number
      remaining: number
      /** Whether the tokens were counted by the current model, by another one, or not at all. */
      occupancySource: 'none' | 'measured' | 'carried-over'
    }
type Occupancy = { tokens?: number | undefined; modelId?: string | undefined }

/** Returns the size of a model's context window, or undefined if it is unknown. */
export function effectiveContextLength(model: AIGatewayModel): number | undefined {
  const window = reportedContextLength(model) ?? model.contextLength
  const cap = Number(process.env[OVERRIDE_ENV_VAR])
  return window !== undefined && Number.isFinite(cap) && cap > 0 ? Math.min(window, Math.floor(cap)) : window
}

/** The smallest share of the window that a conversation may use, for windows for which the reserve is too large. */
const LEAST_USABLE_FRACTION = 0.7

/** Returns how much of a window a conversation may use. */
export const usableTokensOf = (window: number, reserve = DEFAULT_CONTEXT_RESERVE_TOKENS): number =>
  Math.max(window - reserve, Math.floor(window * LEAST_USABLE_FRACTION))

export function computeContextBudget({
  contextLength,
  modelId,
  occupancy,
  reserveTokens = DEFAULT_CONTEXT_RESERVE_TOKENS,
}: {
  contextLength?: number | undefined
  modelId: string
  occupancy?: Occupancy | undefined
  reserveTokens?: number
}): ContextBudget {
  if (contextLength === undefined) return { status: 'unknown' }
  const usable = usableTokensOf(contextLength, reserveTokens)
  const tokens = occupancy?.tokens
  const isCounted = tokens !== undefined && Number.isFinite(tokens)
  const occupied = isCounted ? Math.max(0, tokens) : 0
  return {
    status: occupied >= usable ? 'exhausted' : occupied >= usable * WARN_AT_FRACTION ? 'warn' : 'ok',
    usable,
    occupied,
    remaining: Math.max(0, usable - occupied),
    occupancySource: isCounted ? (occupancy?.modelId === modelId ? 'measured' : 'carried-over') : 'none',
  }
}

/** Returns the latest prompt size that a provider measured. */
export function measuredOccupancy(messages: readonly SessionMessage[]): Occupancy | undefined {
  const { modelId, usage } = messages[lastMeasuredIn(messages)]?.metadata ?? {}
  return usage && { modelId, tokens: usage.inputTokens }
}

/** Returns the warning for the agent when there is little or no space left. Each request gets a new one. */
function contextBudgetNotice(budget: ContextBudget, notesPath: string): string | undefined {
  if (budget.status !== 'warn' && budget.status !== 'exhausted') return undefined
  const [remaining, usable] = [budget.remaining, budget.usable].map((count) => count.toLocaleString('en-US'))
  const preserve = `Write them to ${notesPath}, which is a real file that outlives this conversation. That exact path is where they will be read back from, so notes anywhere else are notes nobody finds.`
  const record =
    "Say what a future reader needs in order to pick this up cold: the goal in the user's own terms, the decisions taken and why, what is finished, what is left, and the paths that matter."
  const told =
    budget.status === 'exhausted'
      ? [
          `This task has used all ${usable} tokens of context available to it.`,
          '',
          `Write your handoff notes now, before doing anything else. ${preserve}`,
          '',
          record,
        ]
      : [
          `About ${remaining} of ${usable} tokens of context remain for this task.`,
          '',
          `There is still room to work, so finish what you are in the middle of rather than stopping to write notes. ${preserve}`,
          '',
          `Write your handoff notes before the room runs out. ${record}`,
        ]
  return ['<context-budget>', ...told, '', CONTEXT_PRIVATE, '</context-budget>'].join('\n')
}

export function budgetNote(budget: ContextBudget, notesPath: string): RequestNote | undefined {
  const text = contextBudgetNotice(budget, notesPath)
  return text === undefined ? undefined : { kind: 'budget', status: budget.status, text }
}
