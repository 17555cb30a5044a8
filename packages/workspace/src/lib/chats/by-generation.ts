import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import { sessionOfChat } from './chat-index.ts'
import { recordChangeCount } from './record-changes.ts'

/**
 * A number that changes whenever the data of a session does. A chat's own session depends only on its own records. A task also reads its
 * parent's, so any change in the chat counts.
 */
const generationOf = (chatId: ChatId, sessionId: SessionId) =>
  sessionOfChat(chatId) === sessionId ? recordChangeCount(chatId, sessionId) : recordChangeCount(chatId)

/**
 * Makes a cache for values that are computed from one session. Until the session changes, all callers share one promise. Values for which
 * `keepWhen` returns false aren't kept.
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
      // The session changed during the computation, so the value may be outdated.
      if (generationOf(chatId, sessionId) !== generation || !keepWhen(value)) drop()
    }, drop)
    return entry.value
  }
}
