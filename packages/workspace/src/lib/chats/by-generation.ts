import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import { sessionOfChat } from './chat-index.ts'
import { changesOf } from './record-changes.ts'

/**
 * Changes whenever something changes that the session reads. A chat's own session reads its own
 * records; a task reads its parent's too, so everything in the chat counts for it.
 */
const generationOf = (chatId: ChatId, sessionId: SessionId) =>
  sessionOfChat(chatId) === sessionId ? changesOf(chatId, sessionId) : changesOf(chatId)

/**
 * Makes a cache of what is worked out from one session. Everybody who asks while nothing of the session
 * changes shares one promise. `keepWhen` refuses values that are not worth keeping.
 */
export function cacheByChatGeneration<Value>({ keepWhen = () => true }: { keepWhen?: (value: Value) => boolean } = {}) {
  const entries = new Map<string, { generation: number; value: Promise<Value> }>()
  return (chatId: ChatId, sessionId: SessionId, compute: () => Promise<Value>): Promise<Value> => {
    const key = `${chatId} ${sessionId}`
    const generation = generationOf(chatId, sessionId)
    const held = entries.get(key)
    if (held?.generation === generation) return held.value
    const entry = { generation, value: compute() }
    entries.set(key, entry)
    const drop = () => {
      if (entries.get(key) === entry) entries.delete(key)
    }
    entry.value.then((value) => {
      // A change that landed meanwhile may be missing from the value.
      if (generationOf(chatId, sessionId) !== generation || !keepWhen(value)) drop()
    }, drop)
    return entry.value
  }
}
