import type { MessageId } from '../../ids/store-id.ts'
import type { SessionMessage } from '../../session-message/message.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import { isToolPart } from '../../session-message/predicates.ts'
import { textForMessage } from '../../session-message/readings.ts'
import { opensTurn } from '../../transcript/turns/opener.ts'
import type { Rollover } from '../fold/folded-chat.ts'

// A context window that was reset goes on with what the person asked for and the step under way. What
// the agent did before is told by the summary and the notes that it wrote for itself.

/** How many characters of the person's words are sent again after a reset; their newest message always is. */
export const RETAINED_CHARACTERS = 40_000

/** The message after which the window was reset, unless that was lifted for the model. */
export function rolledOverAfter({ after, windows }: Partial<Pick<Rollover, 'after' | 'windows'>>, model?: string): MessageId | undefined {
  return model !== undefined && windows?.[model]?.lifted ? undefined : after
}

/** What is still sent of a history once the window was reset after a message of it. */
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
 * The last step of a reply that ended in calls: the agent has yet to read their results. A reply that
 * ended in words has none.
 */
export function carriedStepOf(message: SessionMessage): SessionMessage | undefined {
  if (message.role !== 'assistant') return undefined
  const step = message.parts.slice(message.parts.findLastIndex(({ type }) => type === 'step-start') + 1)
  return step.some(isToolPart) ? { ...message, parts: step } : undefined
}

/**
 * The newest messages of the person, and of the chat to its task, in their order, and the news that came since the last reply: nothing else
 * tells of it.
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
    characters += charactersSaid(message)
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

/** How long the words of a message are, also those of a chat to its task. */
export const charactersSaid = (message: SessionMessage): number =>
  message.parts.reduce(
    (length, part) => length + (part.type === 'data-fromChat' ? part.data.text.length : 0),
    textForMessage(message).length,
  )

/**
 * What is still read with every message. All else tells of the moment in which it was written: that is news of the newest alone, and
 * together it can be far longer than the words.
 */
const SAID_WITH_THE_WORDS: ReadonlySet<string> = new Set<SessionMessagePart['type']>([
  'data-asks',
  'data-attachments',
  'data-fromChat',
  'data-intent',
])

/**
 * What had changed since the session began. After a reset it is told of everything as it stands then, and news from before
 * would contradict that: what took it back may not be sent any more.
 */
const TOLD_ANEW: ReadonlySet<string> = new Set<SessionMessagePart['type']>([
  'data-appEvent',
  'data-dateChange',
  'data-environmentChange',
  'data-folderChanges',
  'data-modelChange',
  'data-setupNews',
])
