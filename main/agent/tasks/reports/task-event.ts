import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { DrawnAsk } from '@tesselwick/workspace/lib/agent-tools/asks/drawn-ask.ts'
import { filesNamedIn } from '@tesselwick/workspace/lib/chat-list/rows/reply-links.ts'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TaskEvent } from '@tesselwick/workspace/lib/session-message/data-parts/wakes.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { lastAssistantTextIn } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { latestStepIn } from '@tesselwick/workspace/lib/transcript/latest-step.ts'
import { resumesIn } from '@tesselwick/workspace/lib/transcript/task-slices.ts'
import { shellPath } from '../../../shell/paths/spelling.ts'
import { leftRunning } from '../../../shell/processes/background/session-processes.ts'
import { CARD_WAKES_IT } from '../../notes/texts/tasks.ts'
import { isOpenCall } from '../../step/tool-calls.ts'
import type { Task } from '../child-tasks.ts'
import { toolCallLine } from '../list/outline.ts'
import { taskBrowser } from '../services.ts'
import { appClosedLine, endingIn } from '../status/ending.ts'
import { getUsageSummary } from '../usage-summary.ts'
import { needsNamedIn, withoutNeedsFences } from './last-words.ts'

// Builds the events by which a chat is told about its tasks.

/** The most of a task's last message that is copied into the chat. The task's own log has all of it. */
const WAKE_SUMMARY_MAX_LENGTH = 8000
const TRAJECTORY_TOLD = 6

/** Returns the task's own messages, or none if they can't be read. */
export async function messagesOf({ chatId, id }: Pick<Task, 'chatId' | 'id'>): Promise<readonly SessionMessage[]> {
  const read = await ChatReads.transcript({ chatId, inherited: false, sessionId: id })
  return read.ok ? read.value : []
}

type Begun = Pick<TaskEvent, 'activeMs' | 'handle' | 'sessionId' | 'title' | 'tokens'> & { cachedTokens: number }

async function eventOf({ chatId, handle, id, title }: Task): Promise<Begun> {
  const { activeMs, inputTokenDetails, inputTokens, outputTokens } = await getUsageSummary(chatId, id)
  return { sessionId: id, handle, title, activeMs, tokens: inputTokens + outputTokens, cachedTokens: inputTokenDetails.cacheReadTokens }
}

type Ended = {
  /** An id created when the turn ended. Later messages belong to new work. */
  before: MessageId
  /** The open cards of the whole chat. */
  open: readonly DrawnAsk[]
  refused: readonly string[]
  /** Set if the person stopped the turn. */
  stoppedBy?: 'person'
}

/** Returns the event for a task whose turn is over. */
export async function endedEvent(task: Task, { before, open, refused, stoppedBy }: Ended): Promise<TaskEvent> {
  const { chatId, id: sessionId } = task
  const [written, { cachedTokens: _, ...begun }] = await Promise.all([messagesOf(task), eventOf(task)])
  const messages = written.filter(({ id }) => id < before)
  const words = lastAssistantTextIn(messages)
  // A report that was cut off is still a report, but say how the turn ended.
  const isWhole = messages.findLast(({ role }) => role === 'assistant')?.metadata.finishReason !== 'length'
  const ending = words && isWhole ? undefined : endingIn(messages)
  const named = words ? needsNamedIn(words) : []
  const summary = words && cutForNote(named.length ? withoutNeedsFences(words) : words)
  const files = words ? await filesNamedIn(words) : []
  const cards = stoppedBy ? [] : open.filter(({ askers }) => askers.some((asker) => asker.sessionId === sessionId))
  const needs = [...named, ...(ending?.needs ? [ending.needs] : []), ...cards.map(cardNeed)]
  const running = leftRunning(sessionId)
  const tabs = (await taskBrowser()?.openTabsOf({ chatId, sessionId })) ?? []
  const own = sessionOfChat(chatId)
  const chatQuestions = open.flatMap((ask) =>
    ask.kind === 'question' && ask.askers.some((asker) => asker.sessionId === own) ? [ask.question] : [],
  )
  const byUser = stoppedBy && !words && `Stopped by the user${ending?.stoppedWhile ? ` while ${ending.stoppedWhile}` : ''}`
  const ended = byUser || ending?.line
  return {
    ...begun,
    status: ending?.failed ? 'error' : 'done',
    ...(summary && { summary }),
    ...(ended && { ended }),
    ...(stoppedBy && { stoppedBy }),
    ...(files.length > 0 && { files }),
    ...(needs.length > 0 && { needs }),
    ...(refused.length > 0 && { refused: Array.from(refused) }),
    ...(ending?.resumable && { resumable: true }),
    ...(running.length > 0 && { running }),
    ...(tabs.length > 0 && { tabs }),
    ...(chatQuestions.length > 0 && { chatQuestions }),
  }
}

/** Returns what a task's card waits for. The chat has to do nothing about it. */
function cardNeed(card: DrawnAsk): string {
  const wakes = `on the card in this chat waiting for the person's answer${CARD_WAKES_IT}`
  if (card.kind === 'question') return `question: ${card.question}, ${wakes}`
  if (card.kind === 'sign-in')
    return `sign-in: ${card.apps.map(({ name }) => name).join(', ')}, on the card in this chat waiting for the person${CARD_WAKES_IT}`
  return `${card.kind}: ${card.kind === 'folder' ? shellPath(card.target) : card.target}, ${wakes}`
}

/** Returns the event for a task that was interrupted because the app ended. */
export async function interruptedEvent(task: Task): Promise<TaskEvent> {
  const [messages, { cachedTokens: _, ...begun }] = await Promise.all([messagesOf(task), eventOf(task)])
  // If the app ended before the task began its reply, the last one was about earlier work.
  const words = messages.at(-1)?.role === 'assistant' && lastAssistantTextIn(messages)
  const running = leftRunning(task.id)
  return {
    ...begun,
    status: 'done',
    stoppedBy: 'app',
    ...(words && { summary: cutForNote(words) }),
    ended: appClosedLine(latestStepIn(messages)),
    ...(running.length > 0 && { running }),
  }
}

/** Returns the event for a task that has worked for unusually long, with details that show whether it makes progress. */
export async function stillWorkingEvent(task: Task): Promise<TaskEvent> {
  const [messages, begun] = await Promise.all([messagesOf(task), eventOf(task)])
  const steps = trajectorySince(messages, turnStartIn(messages)).slice(-TRAJECTORY_TOLD)
  const inFlight = stepInFlight(messages)
  const summary = latestStepIn(messages)
  return {
    ...begun,
    status: 'overdue',
    ...(steps.length > 0 && { steps }),
    ...(inFlight && { inFlight }),
    ...(summary && { summary }),
  }
}

/** Returns when the current turn began: with the last message that found the session at rest, or when the task went on after that. */
export function turnStartIn(messages: readonly SessionMessage[]): Date | undefined {
  const message = messages.findLast(({ metadata, role }) => role === 'user' && !metadata.joinedMidTurn)?.metadata.createdAt
  const resumed = resumesIn(messages).at(-1)?.at
  return message && resumed && resumed > message ? resumed : message
}

/** Returns the pages that the task visited and the files that it wrote, each listed once at its latest time. */
export function trajectorySince(messages: readonly SessionMessage[], since = new Date()): string[] {
  const entries = new Set<string>()
  for (const { metadata, parts } of messages) {
    if (metadata.createdAt < since) continue
    for (const part of parts) {
      if (part.type !== 'data-stepFacts') continue
      const written = part.data.files.flatMap(({ change, path }) => (change === 'read' ? [] : [`${change} ${path}`]))
      for (const entry of [...part.data.hosts.map((host) => `on ${host}`), ...written]) {
        entries.delete(entry)
        entries.add(entry)
      }
    }
  }
  return Array.from(entries)
}

/** Returns the newest unfinished call. */
function stepInFlight(messages: readonly SessionMessage[]): string | undefined {
  const last = messages.findLast(({ role }) => role === 'assistant')
  const call = last?.parts.findLast((part) => isToolPart(part) && isOpenCall(part))
  return call && isToolPart(call) ? toolCallLine(call) : undefined
}

function cutForNote(text: string): string {
  if (text.length <= WAKE_SUMMARY_MAX_LENGTH) return text
  return `${startOfText(text, WAKE_SUMMARY_MAX_LENGTH).trimEnd()}… (cut: \`tesselwick task log\` has the task's steps)`
}
