import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { describeMessageError } from '@tesselwick/workspace/lib/session-message/error-words.ts'
import { stopOf } from '@tesselwick/workspace/lib/session-message/stopped-call.ts'
import { INTERRUPTED_TOOL_CALL_ERROR_TEXT } from '@tesselwick/workspace/lib/records/write/current-part.ts'
import { latestStepIn } from '@tesselwick/workspace/lib/transcript/latest-step.ts'

/** How a turn ended if it left no report. */
type Ending = {
  failed: boolean
  line: string
  /** Whether the task can continue after another message. */
  resumable: boolean
  /** What the task needs from the person in order to continue. */
  needs?: string
  /** For a plain stop: what the task was doing, as a clause. */
  stoppedWhile?: string
}

/** Returns how the task's own messages say that its turn ended. */
export function endingIn(messages: readonly SessionMessage[]): Ending {
  const last = messages.findLast(({ role }) => role === 'assistant')
  const { error, finishReason } = last?.metadata ?? {}
  const step = latestStepIn(messages)
  const clause = step && asClause(step)
  if (finishReason === 'max-steps') {
    const limit = last?.parts.find((part) => part.type === 'data-maxSteps')
    const { maxStepCount, ofTasks } = limit?.data ?? {}
    const line = ofTasks
      ? `Stopped as the chat’s tasks took ${maxStepCount} steps together`
      : `Stopped at ${maxStepCount ? `the ${maxStepCount}-step` : 'its step'} limit`
    const needs = 'a message from the user to the chat first, since only that begins a new count of steps'
    return { failed: false, line, needs, resumable: false }
  }
  if (finishReason === 'length') return { failed: false, line: 'Cut off at the output limit', resumable: true }
  if (error && error.kind !== 'aborted') return { failed: true, line: describeMessageError(error).summary, resumable: true }
  if (error?.reason === 'timeout') return { failed: true, line: clause ? `Timed out while ${clause}` : 'Timed out', resumable: true }
  return {
    failed: false,
    line: clause ? `Stopped while ${clause}` : 'Stopped',
    resumable: false,
    ...(clause && { stoppedWhile: clause }),
  }
}

/** Turns "Reading the report." into "reading the report", for use within a sentence. Keeps names that begin with several capitals. */
export function asClause(step: string): string {
  const text = step.trim().replace(/[.…\s]+$/, '')
  return /^(?!I\s)\p{Lu}(?:\p{Ll}|\s)/u.test(text) ? text[0].toLowerCase() + text.slice(1) : text
}

export const appClosedLine = (step: string | undefined): string =>
  step ? `Interrupted when the app closed, while ${asClause(step)}` : 'Interrupted when the app closed'

/** Whether the last reply was cut off because the app ended, even if that was never recorded with the session. */
export function endedByAppClosing(messages: readonly SessionMessage[]): boolean {
  const last = messages.findLast(({ role }) => role === 'assistant')
  if (!last) return false
  if (last.metadata.error?.kind === 'aborted' && last.metadata.error.reason === 'app') return true
  return last.parts.some((part) => isToolPart(part) && (part.errorText === INTERRUPTED_TOOL_CALL_ERROR_TEXT || stopOf(part) === 'app'))
}
