import { setTimeout as wait } from 'node:timers/promises'
import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import { forgetChat, readChatIndex, resolveChat } from '../../chats/chat-index.ts'
import { recordChanged } from '../../chats/record-changes.ts'
import { thisDevice } from '../../files/open-places.ts'
import { host } from '../../host.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import { getWorkspaceConfig } from '../../workspace-config.ts'
import type { FoldedChat } from '../fold/folded-chat.ts'
import { chatRecords } from '../write/this-chat-records.ts'
import { RecordArrivals, type Arrival, type RecordArrivalsOptions } from './record-arrivals.ts'

/** How often files that couldn't be read are tried again. They may have been locked for a moment. */
const READ_AGAIN_MS = 3_000

/** Some disks store times in steps of two seconds. */
const TIME_STEP_MS = 2_000

let running: RecordArrivals | undefined
/** Chat folders that arrived before their first log. Each has a function that stops watching it. */
const awaited = new Map<ChatId, () => void>()

/**
 * Keeps the open workspace's chats up to date with changes from other computers. Call this after the chat index has been loaded. The caller
 * is responsible for calling `setForeground`.
 */
export async function startRecordArrivals({
  after,
  signal,
  ...options
}: Partial<RecordArrivalsOptions> & {
  /** Delays the check of all chat folders. Chats that are being attended are still checked right away. */
  after?: Promise<unknown>
  /** Stops watching, or prevents it from starting. */
  signal?: AbortSignal
} = {}): Promise<RecordArrivals> {
  running?.stop()
  awaited.clear()
  const arrivals = new RecordArrivals({
    chatsDir: getWorkspaceConfig().chatsDir,
    device: thisDevice(),
    isFound: (chat) => readChatIndex().chats.has(chat),
    onArrival: takeIn,
    onGone: chatGone,
    onError: (error) => host.captureException(error),
    since: performance.timeOrigin - TIME_STEP_MS,
    ...options,
  })
  running = arrivals
  signal?.addEventListener('abort', () => arrivals.stop(), { once: true })
  void readLockedAgain(arrivals)
  await after
  await arrivals.start()
  return arrivals
}

/** Tries files again that couldn't be read, as long as these arrivals are followed. */
async function readLockedAgain(arrivals: RecordArrivals) {
  while (running === arrivals && !arrivals.isStopped) {
    try {
      for (const chat of chatRecords().lackingFiles()) await takeIn({ chat, new: false, session: false, messages: [] })
    } catch (error) {
      host.captureException(error)
    }
    await wait(READ_AGAIN_MS, undefined, { ref: false })
  }
}

/** Shows changes that other computers make to this chat immediately. Returns a function that ends this. */
export function attendChatArrivals(chatId: ChatId): () => void {
  return running?.attend(chatId) ?? (() => {})
}

async function takeIn({ chat, messages, new: isNew, session }: Arrival) {
  const records = chatRecords()
  const before = await records.inMemory(chat)
  await records.catchUp(chat)
  // Compare with what readers have already seen, because files may change between the check and the read.
  const after = before && (await records.inMemory(chat))
  if (after) messages.push(...messagesBetween(before, after))
  if (!resolveChat(chat)) {
    if (!awaited.has(chat)) awaited.set(chat, attendChatArrivals(chat))
    return
  }
  awaitNoLonger(chat)
  if (isNew || session || (after && !deepEqual(sessionsAlone(before), sessionsAlone(after)))) recordChanged(chat, 'session')
  // Announce each message only once, in its latest state.
  for (const message of new Map(messages.map((each) => [each.id, each])).values()) recordChanged(chat, 'session', { message })
}

/** The chat's sessions without their messages. */
const sessionsAlone = ({ sessions }: FoldedChat) =>
  sessions.map(({ messages: _messages, updatedAt: _updatedAt, writtenBy: _writtenBy, ...session }) => session)

/** The messages that differ between two states of a chat. Unchanged messages are usually the same objects in both. */
function messagesBetween(before: FoldedChat, after: FoldedChat): Arrival['messages'] {
  return after.sessions.flatMap(({ id: sessionId, messages }) => {
    const shown = before.sessions.find(({ id }) => id === sessionId)?.messages ?? []
    // Almost all changes are new messages at the end, so skip the unchanged beginning.
    let same = 0
    while (same < shown.length && shown[same] === messages[same]) same++
    const rest = messages.slice(same)
    const gone = new Map(shown.slice(same).map((message) => [message.id, message]))
    // If a file was replaced, all messages are new objects, but only those with different contents count.
    const changed = rest.filter((message) => !deepEqual(gone.get(message.id), message))
    for (const { id } of rest) gone.delete(id)
    return [
      ...changed.map(({ id }) => ({ id, removed: false, sessionId })),
      ...Array.from(gone.keys(), (id) => ({ id, removed: true, sessionId })),
    ]
  })
}

/** Removes a chat whose records are gone, and announces it. */
export function chatGone(chatId: ChatId): void {
  awaitNoLonger(chatId)
  forgetChat(chatId)
  running?.forget(chatId)
  recordChanged(chatId, 'session')
}

/** Call this once a chat can be read again after its deletion, which may have failed, or been taken back in the meantime. */
export function lookForChat(chatId: ChatId): void {
  if (resolveChat(chatId)) recordChanged(chatId, 'session')
}

function awaitNoLonger(chat: ChatId) {
  awaited.get(chat)?.()
  awaited.delete(chat)
}
