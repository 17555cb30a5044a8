import { inTurn } from '../files/turns.ts'
import { host } from '../host.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { Stopper } from '../topics.ts'
import { chatAgents } from './chat-agents.ts'
import { sessionOfChat } from './chat-index.ts'
import { ChatWrites } from './chat-writes.ts'

// A chat settles when its agent has stopped working after a turn that left something to read. Suggestions and rating cards wait for that.

/** What has happened in each chat since it last settled. `stoppers` says who stopped its last turn. */
const worked = new Set<ChatId>()
const written = new Set<ChatId>()
const stoppers = new Map<ChatId, Stopper>()

/** Checks a chat whenever the state of its agent changes. Returns a function that stops this. */
export function startSettling(): () => void {
  const stops = [
    host.publisher.subscribe('session.done', ({ id, notice, sessionId }) => {
      if (sessionId !== sessionOfChat(id)) return
      // Another turn may begin the moment a stopped one ends, without the chat resting in between. So only the last turn counts.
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

/** Publishes `chat.settled` if the chat has settled. Never rejects. */
export function checkSettled(chatId: ChatId): Promise<void> {
  return inTurn(`settle ${chatId}`, () => check(chatId)).catch((error: unknown) => host.captureException(error))
}

async function check(id: ChatId) {
  if (isAtWork(id)) return
  // Each write is announced again once it is on disk. Wait for that, so that a late announcement doesn't count as new.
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
