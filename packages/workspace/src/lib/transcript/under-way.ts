import { isToolPart } from '../session-message/predicates.ts'

/** Whether a call may still change, because it is being written, waiting or running, or will return more output. */
export function isUnderWay(part: { type: string }): boolean {
  // Records from other builds may contain other states.
  return isToolPart(part) && (part.state === 'input-streaming' || part.state === 'input-available' || part.preliminary === true)
}
