import { forgetChat, resolveChat } from '../../chats/chat-index.ts'
import { recordChanged } from '../../chats/record-changes.ts'
import { thisDevice } from '../../files/open-places.ts'
import { host } from '../../host.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import { getWorkspaceConfig } from '../../workspace-config.ts'
import { chatRecords } from '../write/this-chat-records.ts'
import { RecordArrivals, type Arrival, type RecordArrivalsOptions } from './record-arrivals.ts'

let running: RecordArrivals | undefined
/** Folders that came before their first log, each with the end of its watch. */
const awaited = new Map<ChatId, () => void>()

/**
 * Keeps the open workspace's chats current with what other computers write. To be started after the chat
 * index was read; `setForeground` and `stop` are the caller's to use.
 */
export async function startRecordArrivals(options: Partial<RecordArrivalsOptions> = {}): Promise<RecordArrivals> {
  running?.stop()
  awaited.clear()
  const arrivals = new RecordArrivals({
    chatsDir: getWorkspaceConfig().chatsDir,
    device: thisDevice(),
    onArrival: takeIn,
    onGone: chatGone,
    onError: (error) => host.captureException(error),
    ...options,
  })
  running = arrivals
  await arrivals.start()
  return arrivals
}

/** Has what other computers write into a chat shown at once until the answered function is called. */
export function attendChatArrivals(chatId: ChatId): () => void {
  return running?.attend(chatId) ?? (() => {})
}

async function takeIn({ chat, messages, new: isNew, session }: Arrival) {
  await chatRecords().catchUp(chat)
  if (!resolveChat(chat)) {
    if (!awaited.has(chat)) awaited.set(chat, attendChatArrivals(chat))
    return
  }
  awaitNoLonger(chat)
  if (isNew || session) recordChanged(chat, 'session')
  // Each message once, as it was last heard of.
  for (const message of new Map(messages.map((each) => [each.id, each])).values()) recordChanged(chat, 'session', { message })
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
