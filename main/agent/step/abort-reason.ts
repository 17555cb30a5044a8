import type { StopReason } from '@tesselwick/workspace/lib/session-message/stopped-call.ts'

/**
 * Why a step was cut off: who stopped the turn (`agent` is the chat that stops its task), a message that had to be heard at once, silence,
 * or something unknown. Used as the reason of the step's abort signal.
 */
export type AbortReason = Exclude<StopReason, 'question'>

const REASONS: ReadonlySet<unknown> = new Set<AbortReason>(['agent', 'app', 'message', 'person', 'timeout', 'unknown'])

export const isAbortReason = (reason: unknown): reason is AbortReason => REASONS.has(reason)
export const abortReasonOf = ({ reason }: Pick<AbortSignal, 'reason'>): AbortReason => (isAbortReason(reason) ? reason : 'unknown')

/** How long a request may take to end after it was aborted. */
export const REQUEST_ABORT_BACKSTOP_MS = 3000
