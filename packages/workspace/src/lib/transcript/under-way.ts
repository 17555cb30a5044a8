import { isToolPart } from '../session-message/predicates.ts'

/** Whether a call may still change: it is being written, waits, runs, or answers more. */
export function isUnderWay(part: { type: string }): boolean {
  // Another build may have written a state that is none of these.
  return isToolPart(part) && (part.state === 'input-streaming' || part.state === 'input-available' || part.preliminary === true)
}
