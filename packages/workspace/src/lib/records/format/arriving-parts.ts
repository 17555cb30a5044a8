import type { SessionMessagePart } from '../../session-message/part.ts'
import { isToolPart } from '../../session-message/predicates.ts'

/**
 * Whether a part is still in progress: words that stream, a call whose input or output is not final,
 * a shell call under way. Such a part is held with the running turn; what settles it is written.
 */
export function isArriving(part: SessionMessagePart): boolean {
  if (part.type === 'text' || part.type === 'reasoning') return part.state === 'streaming'
  if (part.type === 'data-stepFacts') return !part.data.settled
  return isToolPart(part) && (part.state === 'input-streaming' || part.preliminary === true)
}
