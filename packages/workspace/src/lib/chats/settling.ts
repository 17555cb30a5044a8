import { inTurn } from '../files/turns.ts'
import { host } from '../host.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { Stopper } from '../topics.ts'
import { chatAgents } from './chat-agents.ts'
import { sessionOfChat } from './chat-index.ts'
import { ChatWrites } from './chat-writes.ts'

// A chat settles when its agent comes to rest after a turn that left something to read. Suggestions and
// rating cards wait for that.

/** What happened in each chat since it last settled; the stoppers are those of its last turn. */
const worked = new Set<ChatId>()
const written = new Set<ChatId>()
const stoppers = new Map<ChatId, Stopper>()

/** Looks at a chat at every change of its agent's state, from now until the answered function is called. */
export function startSettling(): () => void {
  const stops = [
    host.publisher.subscribe('session.done', ({ id, notice, sessionId }) => {
      if (sessionId !== sessionOfChat(id)) return
      // The next turn can begin in the moment in which a stopped one ends: the chat never rests between them.
      if (notice) stoppers.set(id, notice.by)
      else stoppers.delete(id)
    }),
    host.publisher.subscribe('record.changed', ({ id, kind, live, message }) => {
      if (kind === 'session' && message && !live) written.add(id)
      if (kind === 'agent') void checkSettled(id)
    }),
  ]
  return () => stops.forEach((stop) => stop())
}

/** Tells that the chat has settled when it has. Never rejects. */
export function checkSettled(chatId: ChatId): Promise<void> {
  return inTurn(`settle ${chatId}`, () => check(chatId)).catch((error: unknown) => host.captureException(error))
}

async function check(id: ChatId) {
  if (isAtWork(id)) return
  // Each write is told of again as it lands; a later one of those must not count as new.
  await ChatWrites.landed(id)
  if (isAtWork(id) || !worked.has(id) || chatAgents().hasWakeOnItsWay(id)) return
  worked.delete(id)
  const sessionId = sessionOfChat(id)
  if (!sessionId) return
  const by = stoppers.get(id)
  stoppers.delete(id)
  if (!written.delete(id) || by === 'app') return
  host.publisher.publish('chat.settled', { id, sessionId, ...(by === 'person' && { by }) })
}

function isAtWork(id: ChatId) {
  const isWorking = chatAgents().isWorking(id)
  if (isWorking) worked.add(id)
  return isWorking
}
