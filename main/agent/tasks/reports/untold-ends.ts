import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { newMessageIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TurnHook } from '../../../base/turns/turn-hook.ts'
import { openAsksUntil } from '../../../agent-tools/asks/open-asks.ts'
import { saveNote } from '../../../base/turns/session-notes.ts'
import { listChildTasks, type Task } from '../child-tasks.ts'
import { endedEvent, messagesOf } from './task-event.ts'

const NEVER = new Date(0)

/** If a process was killed just after a task had finished, the chat wasn't told. It is told with its first turn in the next process. */
export function reportMissedTaskEnds(): TurnHook {
  /** Later ends are reported when they happen. */
  const launchedAt = new Date()
  const lookedThrough = new Set<ChatId>()
  return {
    async begins({ chatId, sessionId }) {
      if (sessionId !== sessionOfChat(chatId) || lookedThrough.has(chatId)) return
      lookedThrough.add(chatId)
      const tasks = (await listChildTasks(chatId)).filter(({ stoppedBy }) => !stoppedBy)
      if (!tasks.length) return
      const told = await lastTold(chatId, sessionId)
      const untold = await Promise.all(tasks.map(async (task) => ({ task, at: await endHere(task) })))
      const ended = untold
        .flatMap(({ at, task }) => (at && at < launchedAt && (told.get(task.id) ?? NEVER) < at ? [{ at, task }] : []))
        .toSorted((one, other) => one.at.getTime() - other.at.getTime())
      if (!ended.length) return
      // Some of them may have ended on a card that is still open.
      const { asks: open } = await openAsksUntil(chatId)
      const events = await Promise.all(ended.map(({ task }) => endedEvent(task, { before: newMessageIn(chatId), open, refused: [] })))
      await saveNote(chatId, sessionId, { type: 'data-taskEvent', data: { events } })
    },
  }
}

/** Returns when the chat was last told of each task's end. */
async function lastTold(chatId: ChatId, sessionId: SessionId): Promise<Map<SessionId, Date>> {
  const read = await ChatReads.transcript({ chatId, live: false, sessionId })
  const told = new Map<SessionId, Date>()
  for (const { metadata, parts } of read.ok ? read.value : []) {
    for (const part of parts) {
      if (part.type !== 'data-taskEvent') continue
      for (const event of part.data.events) if (event.status !== 'overdue') told.set(event.sessionId, metadata.createdAt)
    }
  }
  return told
}

/** Returns when the task's last turn ended, if that was on this computer. Other computers report their own. */
async function endHere(task: Task): Promise<Date | undefined> {
  const last = (await messagesOf(task)).findLast(({ role }) => role === 'assistant')
  const writers = await ChatReads.writers({ chatId: task.chatId })
  return last && writers.ok && writers.value.get(last.id) === thisDevice() ? last.metadata.finishedAt : undefined
}
