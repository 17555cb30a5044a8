import { recordChanged } from '@tesselwick/workspace/lib/chats/record-changes.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'

// Tracks which chats are about to continue by themselves. A chat with a pending wake hasn't settled.

/** While `stillNews` returns false, the wake doesn't count, because it will be dropped. */
type Counted = { stillNews?: (() => boolean) | undefined }

const counted = new Map<ChatId, Set<Counted>>()
/** The chats that were last announced as having a pending wake. */
const told = new Set<ChatId>()

export function hasWakeOnItsWay(chatId: ChatId): boolean {
  return Array.from(counted.get(chatId) ?? []).some(({ stillNews }) => !stillNews || stillNews())
}

/** Counts a wake as pending until the returned function is called. Calling that twice is safe. */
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

/** Announces a change. A dropped wake changes no record, so without this the chat's row would keep showing it as pending. */
function tellWhenChanged(chatId: ChatId) {
  const isOnItsWay = hasWakeOnItsWay(chatId)
  if (isOnItsWay === told.has(chatId)) return
  if (isOnItsWay) told.add(chatId)
  else told.delete(chatId)
  recordChanged(chatId, 'agent')
}
