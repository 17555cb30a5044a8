import { recordChanged } from '@tesselwick/workspace/lib/chats/record-changes.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'

// Which chats are about to go on by themselves. A chat with a wake on its way has not settled.

/** `stillNews`: while it says no, the wake will come to nothing and does not count. */
type Counted = { stillNews?: (() => boolean) | undefined }

const counted = new Map<ChatId, Set<Counted>>()
/** The chats whose readers were last told that one is on its way. */
const told = new Set<ChatId>()

export function hasWakeOnItsWay(chatId: ChatId): boolean {
  return Array.from(counted.get(chatId) ?? []).some(({ stillNews }) => !stillNews || stillNews())
}

/** Counts a wake until the answered function is called, which may be called again. */
export function countOnItsWay(chatId: ChatId, { stillNews }: Counted = {}): () => void {
  const own: Counted = { stillNews }
  counted.set(chatId, (counted.get(chatId) ?? new Set()).add(own))
  tellWhenChanged(chatId)
  return () => {
    const entries = counted.get(chatId)
    if (!entries?.delete(own)) return
    if (!entries.size) counted.delete(chatId)
    tellWhenChanged(chatId)
  }
}

/** A wake that is dropped changes no record; without this, the chat's row would go on showing it. */
function tellWhenChanged(chatId: ChatId) {
  const isOnItsWay = hasWakeOnItsWay(chatId)
  if (isOnItsWay === told.has(chatId)) return
  if (isOnItsWay) told.add(chatId)
  else told.delete(chatId)
  recordChanged(chatId, 'agent')
}
