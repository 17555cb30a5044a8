import { endsInCall, goesOn, joinedTexts } from './broken-off.ts'
import type { SessionMessage } from './message.ts'
import { isToolPart } from './predicates.ts'
import { stopOf } from './stopped-call.ts'

/** The text of a message. Its text parts are separated by line breaks. */
export const textForMessage = (message: Pick<SessionMessage, 'parts'>): string => wholeText(message).trim()

/** Also with the blanks at its end, which tell whether the last word of a reply that broke off was complete. */
export const wholeText = ({ parts }: Pick<SessionMessage, 'parts'>): string =>
  parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n')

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
  const begins = (message: SessionMessage) => message.role === 'assistant' && !goesOn(message) && textForMessage(message) !== ''
  const start = messages.findLastIndex((message, at) => at <= index && begins(message))
  const replies = messages.slice(Math.max(0, start), index + 1).filter(({ role }) => role === 'assistant')
  const pieces = replies.map((reply) => ({ text: wholeText(reply), goesOn: goesOn(reply), endsInCall: endsInCall(reply.parts) }))
  return joinedTexts(pieces).at(-1)
}
