import type { SessionMessage } from './message.ts'
import { joinedMidTurn } from './predicates.ts'

// A question whose reply failed can still be asked again after the agent has answered other news, such as the end of a background command.

/** The kind of the request's note that asks the model for the reply that failed. */
export const ASKED_AGAIN_KIND = 'asked-again'

/** Whether a reply answers a question that was asked again. */
export const answersAgain = ({ parts }: Pick<SessionMessage, 'parts'>): boolean =>
  parts.some((part) => part.type === 'data-requestNote' && part.data.kind === ASKED_AGAIN_KIND)

type Reply = Pick<SessionMessage, 'metadata' | 'role'> & { answersAgain?: true }

/** The next reply to what a failed reply should have answered. `at` is the place of the failed one. A reply to later news doesn't count. */
export function replyInstead<Message extends Reply>(messages: readonly Message[], at: number): Message | undefined {
  const since = messages.slice(at + 1)
  const next = since.find((message) => !joinedMidTurn(message))
  return next?.role === 'assistant' ? next : since.find((message) => message.answersAgain)
}
