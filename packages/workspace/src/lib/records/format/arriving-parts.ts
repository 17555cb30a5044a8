import type { SessionMessagePart } from '../../session-message/part.ts'
import { isToolPart } from '../../session-message/predicates.ts'

/**
 * Whether a part is still in progress: text that is streaming, or a call whose input or output isn't final. Such parts stay in memory with
 * the running turn, and are written once they are complete.
 */
export function isArriving(part: SessionMessagePart): boolean {
  if (part.type === 'text' || part.type === 'reasoning') return part.state === 'streaming'
  if (part.type === 'data-stepFacts') return !part.data.settled
  return isToolPart(part) && (part.state === 'input-streaming' || part.preliminary === true)
}
