import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import { forgetChat, resolveChat } from '../../chats/chat-index.ts'
import { recordChanged } from '../../chats/record-changes.ts'
import { thisDevice } from '../../files/open-places.ts'
import { host } from '../../host.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import { getWorkspaceConfig } from '../../workspace-config.ts'
import type { FoldedChat } from '../fold/folded-chat.ts'
import { chatRecords } from '../write/this-chat-records.ts'
import { RecordArrivals, type Arrival, type RecordArrivalsOptions } from './record-arrivals.ts'

/** Some disks keep times by two seconds. */
const TIME_STEP_MS = 2_000

let running: RecordArrivals | undefined
/** Folders that came before their first log, each with the end of its watch. */
const awaited = new Map<ChatId, () => void>()

/**
 * Keeps the open workspace's chats current with what other computers write. To be started after the chat
 * index was read; `setForeground` is the caller's to use.
 */
export async function startRecordArrivals({
  after,
  signal,
  ...options
}: Partial<RecordArrivalsOptions> & {
  /** What the look at every chat's folder waits for. Chats that are attended are looked at before. */
  after?: Promise<unknown>
  /** Ends it, also before it began. */
  signal?: AbortSignal
} = {}): Promise<RecordArrivals> {
  running?.stop()
  awaited.clear()
  const arrivals = new RecordArrivals({
    chatsDir: getWorkspaceConfig().chatsDir,
    device: thisDevice(),
    onArrival: takeIn,
    onGone: chatGone,
    onError: (error) => host.captureException(error),
    since: performance.timeOrigin - TIME_STEP_MS,
    ...options,
  })
  running = arrivals
  signal?.addEventListener('abort', () => arrivals.stop(), { once: true })
  await after
  await arrivals.start()
  return arrivals
}

/** Has what other computers write into a chat shown at once until the answered function is called. */
export function attendChatArrivals(chatId: ChatId): () => void {
  return running?.attend(chatId) ?? (() => {})
}

async function takeIn({ chat, messages, new: isNew, session }: Arrival) {
  const records = chatRecords()
  const before = await records.inMemory(chat)
  await records.catchUp(chat)
  // What readers were shown decides: files go on changing between the look at them and the reading.
  const after = before && (await records.inMemory(chat))
  if (after) messages.push(...messagesBetween(before, after))
  if (!resolveChat(chat)) {
    if (!awaited.has(chat)) awaited.set(chat, attendChatArrivals(chat))
    return
  }
  awaitNoLonger(chat)
  if (isNew || session || (after && !deepEqual(sessionsAlone(before), sessionsAlone(after)))) recordChanged(chat, 'session')
  // Each message once, as it was last heard of.
  for (const message of new Map(messages.map((each) => [each.id, each])).values()) recordChanged(chat, 'session', { message })
}

/** What a chat's sessions are beside their messages. */
const sessionsAlone = ({ sessions }: FoldedChat) =>
  sessions.map(({ messages: _messages, updatedAt: _updatedAt, writtenBy: _writtenBy, ...session }) => session)

/** The messages in which two states of a chat differ. One that did not change is mostly the same object in both. */
function messagesBetween(before: FoldedChat, after: FoldedChat): Arrival['messages'] {
  return after.sessions.flatMap(({ id: sessionId, messages }) => {
    const shown = before.sessions.find(({ id }) => id === sessionId)?.messages ?? []
    // Nearly all that comes is new, and stands at the end.
    let same = 0
    while (same < shown.length && shown[same] === messages[same]) same++
    const rest = messages.slice(same)
    const gone = new Map(shown.slice(same).map((message) => [message.id, message]))
    // After a file was replaced all of them are made anew, which is no news to anybody.
    const changed = rest.filter((message) => !deepEqual(gone.get(message.id), message))
    for (const { id } of rest) gone.delete(id)
    return [
      ...changed.map(({ id }) => ({ id, removed: false, sessionId })),
      ...Array.from(gone.keys(), (id) => ({ id, removed: true, sessionId })),
    ]
  })
}

/** Forgets a chat whose records are gone, and tells its readers. */
export function chatGone(chatId: ChatId): void {
  awaitNoLonger(chatId)
  forgetChat(chatId)
  recordChanged(chatId, 'session')
}

function awaitNoLonger(chat: ChatId) {
  awaited.get(chat)?.()
  awaited.delete(chat)
}
