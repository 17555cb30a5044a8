import { convertToModelMessages, type ModelMessage } from 'ai'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { isUntitledChatSessionTitle } from '@tesselwick/workspace/lib/chats/session-titles.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { TOOLS_FOR_MODEL_OUTPUT } from '../../agent-tools/model-tools/tool-set.ts'
import { createPause } from '../../base/pauses.ts'
import { clipLine, words } from '../chat-markdown/markdown-text.ts'
import { buildSessionFrontMatter, type ExportedSession } from './front-matter.ts'
import {
  buildToolCallTimestampMap,
  renderAssistantMessage,
  renderContextMessage,
  renderMessage,
  type Sections,
} from './message-sections.ts'

type Options = {
  /** Fields that come before the session's own in the front matter. */
  frontMatter?: Record<string, unknown>
  /** Whether to include the session's first messages, which tell the agent about its surroundings. */
  includeContext?: boolean
}

const SNAPSHOT_NOTE =
  '> These are the latest context messages retained for this session. Context can be refreshed during long sessions, so this snapshot may differ from context used by earlier responses. Turn-level injected context is reconstructed by the currently running app version.'

/**
 * Writes a session as one document with everything in its records, for people and programs that don't have the app. A task's document doesn't
 * repeat the chat from which the task was started.
 */
export async function getSessionMarkdown({
  chatId,
  sessionId,
  ...options
}: Options & { chatId: ChatId; sessionId: SessionId }): Promise<string> {
  const of = { chatId, sessionId }
  const [session, messages] = await Promise.all([ChatReads.session(of), ChatReads.transcript({ ...of, bytes: true, inherited: false })])
  if (!session.ok || !messages.ok) throw new Error(`Session ${sessionId} not found`)
  const title = shownTitle(
    session.value.title,
    messages.value.find(({ role }) => role === 'user'),
  )
  return sessionToMarkdown({ ...session.value, messages: messages.value, title }, options)
}

const TITLE_LENGTH = 80

/** Returns the title that the person sees. A chat without a name is shown by its first words. */
function shownTitle(stored: string, first: SessionMessage | undefined): string {
  if (!isUntitledChatSessionTitle(stored)) return stored
  const words = first?.parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join(' ') ?? ''
  return clipLine(words, TITLE_LENGTH) || stored
}

export async function sessionToMarkdown(
  session: ExportedSession,
  { frontMatter = {}, includeContext = true }: Options = {},
): Promise<string> {
  const byId = (one: SessionMessage, other: SessionMessage) => (one.id < other.id ? -1 : 1)
  const context = session.messages.filter(({ role }) => role === 'session-context').toSorted(byId)
  const said = session.messages.filter(({ role }) => role !== 'session-context').toSorted(byId)
  const sections: Sections = { count: { tools: 0 }, rendered: new Set(), times: buildToolCallTimestampMap(session.messages), turn: 0 }

  const keys = Object.entries({ ...frontMatter, ...buildSessionFrontMatter(session) }).filter(([, value]) => value !== undefined)
  const pause = createPause()
  const lines = ['---', ...keys.map(([key, value]) => `${key}: ${JSON.stringify(value)}`), '---', '', `# ${words(session.title)}`, '']
  if (includeContext && context.length) {
    lines.push('## Latest Persisted Context Snapshot', '', SNAPSHOT_NOTE, '')
    for (const message of context) lines.push(...renderContextMessage(await modelMessagesOf(message), message, sections), '')
  }
  for (const message of said) {
    await pause()
    const messages = await modelMessagesOf(message)
    if (message.role === 'assistant') lines.push(...renderAssistantMessage(messages, message, sections), '')
    else {
      sections.turn++
      lines.push(...messages.flatMap((each) => renderMessage(each, message, sections)), '')
    }
  }
  return lines.join('\n')
}

/** Converted one by one, so that a call without a result in one message doesn't affect the others. */
async function modelMessagesOf(message: SessionMessage): Promise<ModelMessage[]> {
  return convertToModelMessages(SessionMessage.toUIMessages([message]), { tools: TOOLS_FOR_MODEL_OUTPUT })
}
