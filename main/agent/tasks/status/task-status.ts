import { cardLine } from '@tesselwick/workspace/lib/agent-tools/asks/card-line.ts'
import type { DrawnAsk } from '@tesselwick/workspace/lib/agent-tools/asks/drawn-ask.ts'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { recordChangeCount } from '@tesselwick/workspace/lib/chats/record-changes.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { lastAssistantTextIn } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { excerptOf } from '@tesselwick/workspace/lib/transcript/excerpt.ts'
import { latestStepIn } from '@tesselwick/workspace/lib/transcript/latest-step.ts'
import type { TaskStanding } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import { taskSlices, type TaskSlice } from '@tesselwick/workspace/lib/transcript/task-slices.ts'
import type { Stopper } from '@tesselwick/workspace/lib/topics.ts'
import { keepLatest } from '../../../../src/shared/keep-latest.ts'
import type { OfSession } from '../../../base/turns/turn-hook.ts'
import { isAtWork, type Task } from '../child-tasks.ts'
import { needsNamedIn } from '../reports/last-words.ts'
import { appClosedLine, endedByAppClosing, endingIn } from './ending.ts'

const EXCERPT_MAX = 90

/** What a task's own messages say about it. */
type TaskReading = { slices: TaskSlice[]; step?: string; atRest: StatusAtRest }
/** `needs` lists what the task's report says it still needs. */
type StatusAtRest = TaskStanding & { kind: 'done' | 'failed'; needs?: string[] }

/** Returns a task's status, given the open cards of the whole chat. */
export function taskStatus({ atRest, step }: TaskReading, of: OfSession, open: readonly DrawnAsk[]): TaskStanding {
  const cardOf = (sessionId: SessionId | undefined) => open.find(({ askers }) => askers.some((asker) => asker.sessionId === sessionId))
  if (isAtWork(of.chatId, of.sessionId)) return { kind: 'running', line: step ?? 'Working' }
  // Whatever the task said last, the person's answer will wake it.
  const card = cardOf(of.sessionId)
  if (card) return { kind: 'waiting', line: cardLine(card) }
  const { needs, ...standing } = atRest
  if (!needs) return standing
  const line = `Paused for ${needs[0]}`
  // The chat may have asked the person for what the task needs.
  return cardOf(sessionOfChat(of.chatId)) ? { kind: 'waiting', line } : { kind: standing.kind, line, isPaused: true }
}

/** Returns the status of a task whose turn is over and that isn't waiting. */
export function statusAtRest(messages: readonly SessionMessage[], stoppedBy: Stopper | undefined): StatusAtRest {
  if (stoppedBy === 'app' || endedByAppClosing(messages)) return { kind: 'failed', line: appClosedLine(latestStepIn(messages)) }
  const words = lastAssistantTextIn(messages)
  if (!words) {
    const { failed, line } = endingIn(messages)
    return { kind: failed ? 'failed' : 'done', line }
  }
  const needs = needsNamedIn(words)
  const summary = messages.findLast(({ role }) => role === 'assistant')?.parts.findLast((part) => part.type === 'data-workSummary')
  return {
    kind: 'done',
    line: excerptOf(words, EXCERPT_MAX),
    ...(needs.length > 0 && { needs }),
    ...(summary && { summary: summary.data.words }),
  }
}

/** Cached results for tasks at rest, valid as long as nothing new is written to them. */
const settled = new Map<SessionId, { changes: number; reading: TaskReading; stoppedBy: Stopper | undefined }>()
const SETTLED_KEPT = 1000

export async function readTask(task: Pick<Task, 'chatId' | 'id' | 'stoppedBy'>): Promise<TaskReading> {
  const { chatId, id: sessionId, stoppedBy } = task
  const changes = recordChangeCount(chatId, sessionId)
  const known = settled.get(sessionId)
  const wasAtWork = isAtWork(chatId, sessionId)
  if (known?.changes === changes && known.stoppedBy === stoppedBy && !wasAtWork) return known.reading
  const read = await ChatReads.transcript({ chatId, inherited: false, sessionId })
  // The task ended while it was being read, so half of its reply may be missing.
  if (wasAtWork && !isAtWork(chatId, sessionId)) return readTask(task)
  const messages = read.ok ? read.value : []
  const slices = taskSlices(messages)
  // Only steps of the latest assignment count, because earlier ones have their own cards.
  const step = latestStepIn(messages.slice(messages.findIndex(({ id }) => id === slices.at(-1)?.from)))
  const reading = { slices, ...(step && { step }), atRest: statusAtRest(messages, stoppedBy) }
  settled.delete(sessionId)
  if (!read.ok || isAtWork(chatId, sessionId) || recordChangeCount(chatId, sessionId) !== changes) return reading
  keepLatest(settled, sessionId, { changes, reading, stoppedBy }, SETTLED_KEPT)
  return reading
}
