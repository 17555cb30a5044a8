import { markChatUnread } from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { newMessageIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TaskEvent } from '@tesselwick/workspace/lib/session-message/data-parts/wakes.ts'
import type { WorkspaceTopics } from '@tesselwick/workspace/lib/topics.ts'
import type { OfSession } from '../../../base/turns/turn-hook.ts'
import { openAsksUntil } from '../../../agent-tools/asks/open-asks.ts'
import { takeRoleRefusals } from '../../../agent-tools/capabilities/availability.ts'
import { captureFor } from '../../../base/capture-exception.ts'
import { publisher } from '../../../base/publisher.ts'
import type { WorkspaceActorRef } from '../../../base/turns/workspace-actor-ref.ts'
import { processStopsSettled } from '../../../shell/processes/background/session-processes.ts'
import { enqueueWake, holdWake, type HeldWake } from '../../wakes/enqueue-wake.ts'
import { type NotePart, saveNote } from '../../../base/turns/session-notes.ts'
import { touchTask } from '../add-task.ts'
import { childTask, isAtWork } from '../child-tasks.ts'
import { taskBrowser } from '../services.ts'
import { followCutOffs, noteTasksCutOffByCrash } from './interrupted.ts'
import { checkOverdue, OVERDUE_CHECK_MS } from './overdue.ts'
import { endedEvent } from './task-event.ts'

/** Tasks that end within this time reach the chat as one note and one turn. */
export const WAKE_DEBOUNCE_MS = 1000

const capture = captureFor('task-reports')

/** Handles ended and interrupted tasks one at a time, in order. */
const inOrder = (work: () => Promise<unknown>): Promise<void> =>
  inTurn('task reports', work).then(
    () => {},
    (error: unknown) => capture(error),
  )

/** Settles once every end announced so far is on its way to its chat. */
export const endsHandled = (): Promise<void> => inOrder(async () => {})

/** Tells chats what becomes of their tasks. Call the returned function to stop. */
export function startChatWake(workspaceRef: WorkspaceActorRef): () => void {
  const crashed = ({ id, sessionIds }: WorkspaceTopics['sessions.cutOff']) => {
    void markChatUnread(id)
    void inOrder(() => noteTasksCutOffByCrash(id, sessionIds))
  }
  const overdue = setInterval(() => {
    checkOverdue(workspaceRef, (chatId, event) => schedule(chatId, event, workspaceRef)).catch((error: unknown) => capture(error))
  }, OVERDUE_CHECK_MS).unref()
  const stops = [
    () => clearInterval(overdue),
    followCutOffs(crashed),
    publisher.subscribe('session.done', (ended) => {
      if (ended.sessionId === sessionOfChat(ended.id)) return
      const over = { at: new Date(), before: newMessageIn(ended.id) }
      // Counts as a pending wake from now on, so that the chat doesn't settle.
      const wake = ended.notice && !ended.notice.wakesChat ? undefined : holdWake(ended.id)
      void inOrder(() => onSessionDone(ended, workspaceRef, { ...over, wake })).then(wake?.release)
    }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

type Over = { at: Date; before: MessageId; wake: HeldWake | undefined }

/** Tells the chat that a task's turn is over. `at` is when it ended, and `before` an id created then. */
async function onSessionDone(
  { id, notice, sessionId }: WorkspaceTopics['session.done'],
  workspaceRef: WorkspaceActorRef,
  { at, before, wake }: Over,
): Promise<void> {
  const refused = takeRoleRefusals(sessionId)
  const chatId = resolveChat(id)
  if (!chatId || workspaceRef.isBeingTrashed(chatId)) return
  if (notice) await touchTask({ at, by: notice.by, chatId, sessionId })
  const task = await childTask(chatId, sessionId)
  const own = sessionOfChat(chatId)
  if (!task || !own) return
  // Wait for stopped processes to end, because those that still run are reported as left running.
  await processStopsSettled(sessionId)
  // Skip this if the task is working again, because it still needs what its browser commands left.
  const browser = isAtWork(chatId, sessionId) ? undefined : taskBrowser()
  browser?.endCommandsOf({ chatId, sessionId }).catch((error: unknown) => capture(error, { chatId, sessionId }))
  if (notice && !notice.wakesChat) return

  const { asks } = await openAsksUntil(chatId)
  const byPerson = notice?.by === 'person'
  const event = await endedEvent(task, { before, open: asks, refused, ...(byPerson && { stoppedBy: 'person' }) })
  // The person may have stopped the chat itself meanwhile.
  if (byPerson || wake?.isQuiet) await saveNote(chatId, own, { type: 'data-taskEvent', data: { events: [event] } })
  else schedule(chatId, event, workspaceRef)
}

/** Wakes the chat with the news. A chat that is working reads it at its next step. */
function schedule(chatId: ChatId, event: TaskEvent, workspaceRef: WorkspaceActorRef) {
  enqueueWake({
    chatId,
    debounceMs: WAKE_DEBOUNCE_MS,
    key: 'tasks',
    merge: mergeTaskEvents,
    part: { type: 'data-taskEvent', data: { events: [event] } },
    workspaceRef,
  }).catch((error: unknown) => capture(error, { chatId }))
}

/** Records that a task was stopped while it waited for an answer. If the person did it, the chat is told with its next turn. */
export function noteTaskStoppedOnCard({ by, chatId, sessionId }: OfSession & { by: 'agent' | 'person' }): Promise<void> {
  const [at, before] = [new Date(), newMessageIn(chatId)]
  return inOrder(async () => {
    await touchTask({ at, by, chatId, sessionId })
    const task = await childTask(chatId, sessionId)
    const own = sessionOfChat(chatId)
    if (by !== 'person' || !task || !own || isAtWork(chatId, sessionId)) return
    const event = await endedEvent(task, { before, open: [], refused: [], stoppedBy: by })
    await saveNote(chatId, own, { type: 'data-taskEvent', data: { events: [event] } })
  })
}

/**
 * Merges news of several tasks into one note, with one event per task and the latest last. Returns nothing if the newer part is already
 * outdated.
 */
export function mergeTaskEvents(waiting: NotePart, newer: NotePart): NotePart | undefined {
  if (waiting.type !== 'data-taskEvent' || newer.type !== 'data-taskEvent') return newer
  const events = new Map(waiting.data.events.map((event) => [event.sessionId, event]))
  for (const event of newer.data.events) {
    const before = events.get(event.sessionId)
    if (before && !replacesPendingEvent(before, event)) return undefined
    events.delete(event.sessionId)
    events.set(event.sessionId, event)
  }
  return { type: 'data-taskEvent', data: { events: Array.from(events.values()) } }
}

/** "Still working" is no longer news once the task's end is waiting to be told. */
const replacesPendingEvent = (waiting: TaskEvent, newer: TaskEvent) => newer.status !== 'overdue' || waiting.status === 'overdue'
