/*
 * Streams a chat's task list and its usage, reading afresh when a relevant record changes. Both
 * generators pair a filter on `record.changed` with a rate-limited read. The list also depends on
 * time, because the set of open asks has an end of its own, so each read sets the timer that can
 * trigger another one. `listedTasks` builds a single snapshot from asks that its caller has
 * already read.
 */
import type { DrawnAsk } from '@tesselwick/workspace/lib/agent-tools/asks/drawn-ask.ts'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { openAsksUntil, createTimedChange } from '../../agent-tools/asks/open-asks.ts'
import { distinct, liveRead, type Subscribe } from '../../base/live-read.ts'
import { publisher } from '../../base/publisher.ts'
import { atMostEvery } from '../session/at-most-every.ts'
import { isAtWork, listChildTasks } from './child-tasks.ts'
import { readTask, taskStatus } from './status/task-status.ts'
import { getUsageSummary, getUsageSummaryFromMessages, type UsageSummary } from './usage-summary.ts'

/** Limits the updates, because eight tasks announce up to 80 changes a second. */
const LIST_EVERY_MS = 250
const COSTS_EVERY_MS = 1000

/** Yields all of a chat's tasks whenever one of them changes. */
export function liveTasks(chatId: ChatId, signal?: AbortSignal): AsyncGenerator<ListedTask[], void, void> {
  // Each stream has its own timer, so followers of different chats don't move each other's expiry.
  const expiry = createTimedChange()
  const read = async () => {
    const open = await openAsksUntil(chatId)
    expiry.set(open.until)
    return listedTasks(chatId, open.asks)
  }
  const changes: Subscribe = (onChange) =>
    publisher.subscribe('record.changed', ({ id, kind, live, message }) => {
      // Only live changes are compared with the chat's own session. A written change passes
      // whichever session made it.
      if (id !== chatId || (kind !== 'session' && kind !== 'agent')) return
      // Skip what the chat itself is writing, which doesn't affect its tasks.
      if (!live || message?.sessionId !== sessionOfChat(chatId)) onChange()
    })
  return distinct(liveRead({ changes: [changes, expiry.subscribe], read: atMostEvery(LIST_EVERY_MS, read, signal), signal }))
}

/**
 * `open` has to cover the whole chat, because each task picks out its own asks by their askers.
 */
export async function listedTasks(chatId: ChatId, open: readonly DrawnAsk[]): Promise<ListedTask[]> {
  const tasks = await listChildTasks(chatId)
  return Promise.all(
    tasks.map(async (task): Promise<ListedTask> => {
      const { createdAt, handle, id, stoppedBy, title, updatedAt } = task
      const reading = await readTask(task)
      // Asked after the await, so that it holds at the moment the entry is built, not before the
      // messages were read.
      const working = isAtWork(chatId, id)
      const waits = open.some(({ askers }) => askers.some(({ sessionId }) => sessionId === id))
      // A task that was stopped and then went on shows no `stoppedBy` while it works. One that
      // merely waits for an answer has `working` false but can still be stopped.
      return {
        id,
        chatId,
        handle,
        title,
        createdAt,
        updatedAt,
        ...(stoppedBy && !working && { stoppedBy }),
        slices: reading.slices,
        status: taskStatus(reading, { chatId, sessionId: id }, open),
        ...(reading.step && { step: reading.step }),
        stoppable: working || waits,
        working,
      }
    }),
  )
}

/** Yields the usage of a session or of a whole chat, again after every written change. */
export function liveUsage(
  { chatId, sessionId }: { chatId: ChatId; sessionId?: SessionId },
  signal?: AbortSignal,
): AsyncGenerator<UsageSummary, void, void> {
  const changes: Subscribe = (onChange) =>
    publisher.subscribe('record.changed', ({ id, kind, live, message }) => {
      // A change without a message counts even when one session is followed, because it doesn't
      // tell which session it concerns.
      if (id === chatId && kind === 'session' && !live && (!sessionId || !message || message.sessionId === sessionId)) onChange()
    })
  const read = async () => {
    try {
      return await getUsageSummary(chatId, sessionId, signal)
    } catch (error) {
      // Once the follower has gone, a failed read yields the summary of no messages instead of an
      // error. Other failures still reach the caller.
      if (!signal?.aborted) throw error
      return getUsageSummaryFromMessages([])
    }
  }
  return distinct(liveRead({ changes: [changes], read: atMostEvery(COSTS_EVERY_MS, read, signal), signal }))
}
