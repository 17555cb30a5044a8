import type { StopReason } from '@tesselwick/workspace/lib/session-message/stopped-call.ts'

/**
 * What cut a step off: who stopped the turn (the chat that stops its task is `agent`), a message that was
 * to be heard at once, silence, or something nobody named. It is the reason of the step's abort signal.
 */
export type AbortReason = StopReason

const REASONS: ReadonlySet<unknown> = new Set<AbortReason>(['agent', 'app', 'message', 'person', 'timeout', 'unknown'])

export const isAbortReason = (reason: unknown): reason is AbortReason => REASONS.has(reason)
export const abortReasonOf = ({ reason }: Pick<AbortSignal, 'reason'>): AbortReason => (isAbortReason(reason) ? reason : 'unknown')
