import { goesOn, joinedTexts } from './broken-off.ts'
import type { SessionMessage } from './message.ts'
import { isToolPart } from './predicates.ts'
import { stopOf } from './stopped-call.ts'

/** The text of a message. Its text parts are separated by line breaks. */
export function textForMessage({ parts }: Pick<SessionMessage, 'parts'>): string {
  return parts
    .flatMap((part) => (part.type === 'text' ? [part.text] : []))
    .join('\n')
    .trim()
}

/** Whether a reply ended by itself and without calls. In its turn, only a correction of its links can follow. */
export const isFinishedReply = ({ metadata, parts }: Pick<SessionMessage, 'metadata' | 'parts'>): boolean =>
  metadata.finishedAt !== undefined &&
  !metadata.error &&
  metadata.finishReason !== 'length' &&
  !parts.some((part) => isToolPart(part) && !part.providerExecuted)

/**
 * The text of the agent's last reply, or undefined if that has none. Also nothing if the reply or one of its calls failed or was stopped,
 * because its text may not reflect the result. If only the correction of a finished reply failed or was stopped, that reply still counts.
 */
export function lastAssistantTextIn(messages: readonly SessionMessage[]): string | undefined {
  const end = messages.findLastIndex(({ role }) => role === 'assistant')
  const counts = (message: SessionMessage) =>
    !message.metadata.error && !message.parts.some((part) => isToolPart(part) && stopOf(part)) && textForMessage(message) !== ''
  let last = end
  if (end >= 0 && !counts(messages[end])) {
    const turn = messages.findLastIndex(({ role }, index) => index < end && role === 'user')
    last = messages.findLastIndex((each, index) => index > turn && index < end && isFinishedReply(each) && counts(each))
  }
  return last < 0 ? undefined : wholeTextOf(messages, last)
}

/** The text of the reply at this index. If an earlier one broke off and this one went on, begins with that. */
export function wholeTextOf(messages: readonly SessionMessage[], index: number): string | undefined {
  const start = messages.findLastIndex((message, at) => at <= index && message.role === 'assistant' && !goesOn(message))
  const replies = messages.slice(Math.max(0, start), index + 1).filter(({ role }) => role === 'assistant')
  return joinedTexts(replies.map((reply) => ({ text: textForMessage(reply), goesOn: goesOn(reply) }))).at(-1)
}
