import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { chatTitle } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { memoryFolder } from '@tesselwick/workspace/lib/files/open-places.ts'
import { listMemories } from '../../memories/memories.ts'
import { MEMORY_TEXT_MAX, memoryDigest, type Memory } from '../../memories/memory.ts'
import type { ContextPartMaker } from '../contracts.ts'
import { laidOver, lastCutOf, partsAfter } from './told.ts'

const MEMORIES_IN_NOTE = 60

type Digests = Record<string, string>

/** Every memory's digest by its name, as the notes of these messages tell them. */
function lastToldMemory(messages: readonly SessionMessage[]): Digests {
  return partsAfter(messages, ['memory', 'setupChanges']).reduce<Digests>((known, part) => {
    if (part.type === 'data-setupChanges') return afterTurn(known, part.data)
    const { forgotten, memories, tells, told } = part.data
    if (tells === 'whole') return told
    const named = [...forgotten, ...memories.map(({ name }) => name)]
    return laidOver(known, Object.fromEntries(named.map((name) => [name, forgotten.includes(name) ? null : (told[name] ?? null)])))
  }, {})
}

/** The note on the person's Undo says of what the turn had saved that it is forgotten. */
function afterTurn(known: Digests, { changes, memoryUndone, told }: DataParts['setupChanges']): Digests {
  const undone = memoryUndone ? changes.filter(({ memory }) => memory?.before === null) : []
  return laidOver(known, { ...told?.memory, ...Object.fromEntries(undone.map(({ name }) => [name, null])) })
}

/** What memory holds: all of it at first and after the window was cut, and then only what others than this chat changed. */
export const createMemoryPart: ContextPartMaker = async ({ chatId, createdAt, history, sessionId }) => {
  const [memories, cut] = await Promise.all([listMemories(memoryFolder()), lastCutOf({ chatId, sessionId })])
  const since = cut ? history.filter(({ id }) => id > cut) : history
  const known = lastToldMemory(since)
  const told = Object.fromEntries(memories.map((memory) => [memory.name, memoryDigest(memory)]))
  const changed = memories.filter(({ name }) => known[name] !== told[name])
  const forgotten = Object.keys(known).filter((name) => !Object.hasOwn(told, name))
  if (!changed.length && !forgotten.length) return []

  const sentAt = createdAt.getTime()
  // A chat that no note told of memory began with none, and knows what it saved itself; after a cut it knows no more than that.
  const isTold = cut ? partsAfter(since, ['memory']).length > 0 : Object.keys(known).length > 0
  const isWhole = !isTold || !memories.length || changed.length > MEMORIES_IN_NOTE
  const listed = isWhole ? memories.slice(0, MEMORIES_IN_NOTE) : changed
  const data = {
    forgotten: isWhole ? [] : forgotten,
    memories: await Promise.all(listed.map(rowOf)),
    more: isWhole ? memories.length - listed.length : 0,
    sentAt,
    tells: isWhole ? ('whole' as const) : ('changes' as const),
    told,
  }
  return [{ type: 'data-memory', data }]
}

async function rowOf({ at, chat, name, text }: Memory) {
  const from = chat && (await chatTitle(chat))
  const [line] = text.trim().split('\n', 1)
  // A file that was put there can be one long line, and every chat is told of it.
  const shown = line.length > MEMORY_TEXT_MAX ? `${startOfText(line, MEMORY_TEXT_MAX)}…` : line
  return { at, name, text: shown, ...(from !== undefined && { from }) }
}
