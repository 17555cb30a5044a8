import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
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
import { taskBrowser } from '../neighbours.ts'
import { cutOffsHeard, noteTasksCutOffByCrash } from './interrupted.ts'
import { checkOverdue, OVERDUE_CHECK_MS } from './overdue.ts'
import { endedEvent } from './task-event.ts'

/** Tasks that end close together reach the chat as one note and one turn. */
export const WAKE_DEBOUNCE_MS = 1000

const capture = captureFor('task-reports')

/** Ends and cut-offs are handled one at a time, in the order in which they came. */
const inOrder = (work: () => Promise<unknown>): Promise<void> =>
  inTurn('task reports', work).then(
    () => {},
    (error: unknown) => capture(error),
  )

/** Settles once every end that was heard of before now is on its way to its chat. */
export const endsHandled = (): Promise<void> => inOrder(async () => {})

/** Tells chats what becomes of their tasks, until the answered function is called. */
export function startChatWake(workspaceRef: WorkspaceActorRef): () => void {
  const crashed = ({ id, sessionIds }: WorkspaceTopics['sessions.cutOff']) => void inOrder(() => noteTasksCutOffByCrash(id, sessionIds))
  const overdue = setInterval(() => {
    checkOverdue(workspaceRef, (chatId, event) => schedule(chatId, event, workspaceRef)).catch((error: unknown) => capture(error))
  }, OVERDUE_CHECK_MS).unref()
  const stops = [
    () => clearInterval(overdue),
    cutOffsHeard(crashed),
    publisher.subscribe('session.done', (ended) => {
      if (ended.sessionId === sessionOfChat(ended.id)) return
      const over = { at: new Date(), before: StoreId.newMessageId() }
      // From now on the chat is about to go on.
      const wake = ended.notice && !ended.notice.wakesChat ? undefined : holdWake(ended.id)
      void inOrder(() => onSessionDone(ended, workspaceRef, { ...over, wake })).then(wake?.release)
    }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

type Over = { at: Date; before: MessageId; wake: HeldWake | undefined }

/** Tells the chat of its task whose turn is over; `at` is when it was, and `before` an id made then. */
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
  // What runs on is told as left running.
  await processStopsSettled(sessionId)
  // One that works on already still knows its pages by them.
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

/** Wakes the chat with the news. One that works hears it at its next step. */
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

/** A task that waited for an answer was stopped there; the chat hears of the person's stop with its next turn. */
export function noteTaskStoppedOnCard({ by, chatId, sessionId }: OfSession & { by: 'agent' | 'person' }): Promise<void> {
  const [at, before] = [new Date(), StoreId.newMessageId()]
  return inOrder(async () => {
    await touchTask({ at, by, chatId, sessionId })
    const task = await childTask(chatId, sessionId)
    const own = sessionOfChat(chatId)
    if (by !== 'person' || !task || !own || isAtWork(chatId, sessionId)) return
    const event = await endedEvent(task, { before, open: [], refused: [], stoppedBy: by })
    await saveNote(chatId, own, { type: 'data-taskEvent', data: { events: [event] } })
  })
}

/** News of several tasks as one: one event for each task, the latest last. Nothing where the newer part is older news than what waits. */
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

/** That a task is still working is no news once its end waits to be told. */
const replacesPendingEvent = (waiting: TaskEvent, newer: TaskEvent) => newer.status !== 'overdue' || waiting.status === 'overdue'
