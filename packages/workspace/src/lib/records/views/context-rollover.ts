import type { MessageId } from '../../ids/store-id.ts'
import type { SessionMessage } from '../../session-message/message.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import { isToolPart } from '../../session-message/predicates.ts'
import { textForMessage } from '../../session-message/readings.ts'
import { opensTurn } from '../../transcript/turns/opener.ts'
import type { Rollover } from '../fold/folded-chat.ts'

// After a reset, the context window continues with the person's requests and the current step. The summary and the agent's own notes
// replace everything that it did before.

/** How many characters of the person's messages are sent again after a reset. Their newest message is always sent. */
export const RETAINED_CHARACTERS = 40_000

/** The message after which the context window was reset. Undefined if the reset doesn't apply to this model. */
export function rolledOverAfter({ after, windows }: Partial<Pick<Rollover, 'after' | 'windows'>>, model?: string): MessageId | undefined {
  return model !== undefined && windows?.[model]?.lifted ? undefined : after
}

/** The messages that are still sent after a reset. */
export function applyContextRollover({
  messages,
  rolledOverAfterMessageId,
}: {
  messages: readonly SessionMessage[]
  rolledOverAfterMessageId?: MessageId
}): SessionMessage[] {
  const boundary = indexOfBoundary(messages, rolledOverAfterMessageId)
  if (boundary < 0) return messages.slice()
  const carried = carriedStepOf(messages[boundary])
  return [...retained(messages.slice(0, boundary + 1)), ...(carried ? [carried] : []), ...messages.slice(boundary + 1)]
}

export const indexOfBoundary = (messages: readonly SessionMessage[], boundary: MessageId | undefined) =>
  boundary === undefined ? -1 : messages.findLastIndex(({ id }) => id === boundary)

/**
 * The last step of a reply, if it ended with calls, because the agent hasn't read their results yet. Undefined if the reply ended with
 * text.
 */
export function carriedStepOf(message: SessionMessage): SessionMessage | undefined {
  if (message.role !== 'assistant') return undefined
  const step = message.parts.slice(message.parts.findLastIndex(({ type }) => type === 'step-start') + 1)
  return step.some(isToolPart) ? { ...message, parts: step } : undefined
}

/**
 * Keeps the newest messages from the person, or from the chat to its task. Also keeps news that arrived since the last reply, because it
 * appears nowhere else.
 */
function retained(messages: readonly SessionMessage[]): SessionMessage[] {
  const kept: SessionMessage[] = []
  let characters = 0
  let isAnswered = false
  let isNewest = true
  let isMemoryTold = false
  for (const message of messages.toReversed()) {
    const { parts, role } = message
    if (!opensTurn(message)) {
      if (role === 'user' && !isAnswered) kept.push(message)
      isAnswered ||= role === 'assistant' && parts.some((part) => part.type === 'text' || isToolPart(part))
      continue
    }
    characters += messageTextLength(message)
    if (!isNewest && characters > RETAINED_CHARACTERS) break
    const isStillSent = ({ type }: SessionMessagePart) => {
      if (!type.startsWith('data-') || SAID_WITH_THE_WORDS.has(type)) return true
      return type === 'data-memory' ? !isMemoryTold : isNewest && !TOLD_ANEW.has(type)
    }
    kept.push(parts.every(isStillSent) ? message : { ...message, parts: parts.filter(isStillSent) })
    isMemoryTold ||= parts.some((part) => part.type === 'data-memory' && part.data.tells === 'whole')
    isNewest = false
  }
  return kept.toReversed()
}

/** The length of a message's text. Includes what a chat writes to its task. */
export const messageTextLength = (message: SessionMessage): number =>
  message.parts.reduce(
    (length, part) => length + (part.type === 'data-fromChat' ? part.data.text.length : 0),
    textForMessage(message).length,
  )

/**
 * Data that is kept with every message. All other data describes the time at which it was written. It is only kept for the newest message,
 * because together it can be far longer than the text.
 */
const SAID_WITH_THE_WORDS: ReadonlySet<string> = new Set<SessionMessagePart['type']>([
  'data-asks',
  'data-attachments',
  'data-fromChat',
  'data-intent',
])

/**
 * Changes since the session began. After a reset, the model is told the current state anyway. Old changes could contradict that, because
 * later ones that reversed them may no longer be sent.
 */
const TOLD_ANEW: ReadonlySet<string> = new Set<SessionMessagePart['type']>([
  'data-appEvent',
  'data-dateChange',
  'data-environmentChange',
  'data-folderChanges',
  'data-modelChange',
  'data-setupNews',
])
