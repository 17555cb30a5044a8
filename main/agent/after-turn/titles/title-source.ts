import { homedir } from 'node:os'
import { cutAtWord } from '@tesselwick/shared/cut-text.ts'
import { stripDictatedMarks } from '@tesselwick/shared/prompt-text/dictated.ts'
import { nameSkills } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isTypedByUser } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { lastAssistantTextIn, textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { displayHostPath } from '../../../../src/shared/host-path.ts'

// Gathers the texts that a chat is named from.

const LATER_MESSAGES = 3
const LATER_MESSAGE_MAX = 300
const REPLY_MAX = 1000

/** Returns what the person asked with a message: their words, and what they attached. */
export function titleSourceText(message: Pick<SessionMessage, 'parts'>): string {
  const { parts } = message
  const asks = parts.flatMap((part) => (part.type === 'data-asks' ? part.data.asks : []))
  const sent = parts.flatMap((part) => (part.type === 'data-attachments' ? [part.data] : []))
  const files = sent.flatMap((data) => data.files.map(({ filename }) => filename))
  const folders = sent.flatMap(({ folders: some = [] }) => some.map(({ path }) => displayHostPath(path, homedir())))
  const changes = asks.map(({ file, instruction, target }) => {
    const wish = instruction.trim()
    return `${file.name}, ${target}${wish && `: ${wish}`}`
  })
  const sections = [
    nameSkills(stripDictatedMarks(textForMessage(message))),
    changes.length && `Changes asked for: ${changes.join('; ')}`,
    files.length && `Files attached by user: ${files.join(', ')}`,
    folders.length && `Folders attached by user: ${folders.join(', ')}`,
  ]
  return sections.filter(Boolean).join('\n\n')
}

type Conversation = { message: SessionMessage; laterMessages: string[]; reply: string }

/**
 * Returns the conversation to name a chat from, or undefined while it lacks a question or an answer. If the person `asked` for a name, what
 * the agent said before a failed or stopped reply is enough.
 */
export function conversationIn(messages: readonly SessionMessage[], { asked }: { asked: boolean }): Conversation | undefined {
  const [message, ...later] = asksIn(messages)
  const said = (each: SessionMessage) => (each.role === 'assistant' && textForMessage(each)) || []
  const reply = asked ? messages.flatMap(said).at(-1) : lastAssistantTextIn(messages)
  if (!message || !reply) return undefined
  const laterMessages = later.slice(-LATER_MESSAGES).flatMap((each) => cutAtWord(textForMessage(each), LATER_MESSAGE_MAX) || [])
  return { message, laterMessages, reply: cutAtWord(reply, REPLY_MAX) }
}

/** Returns the messages that the person wrote, oldest first. */
export const asksIn = (messages: readonly SessionMessage[]): SessionMessage[] =>
  messages.filter((message) => message.role === 'user' && isTypedByUser(message))
