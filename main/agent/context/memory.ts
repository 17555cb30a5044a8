import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { chatTitle } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { memoryFolder } from '@tesselwick/workspace/lib/files/open-places.ts'
import { listMemories } from '../../memories/memories.ts'
import { MEMORY_TEXT_MAX, memoryDigest, type Memory } from '../../memories/memory.ts'
import type { ContextPartMaker } from '../contracts.ts'
import { noteReading } from '../turn-changes/late-changes.ts'
import { isReallyEmpty, lastCutOf, mergeChanges, partsAfter } from './told.ts'

const MEMORIES_IN_NOTE = 60

type Digests = Record<string, string>

/** Returns the digest of every memory by name, according to the notes in these messages. */
function lastToldMemory(messages: readonly SessionMessage[]): Digests {
  return partsAfter(messages, ['memory', 'setupChanges']).reduce<Digests>((known, part) => {
    if (part.type === 'data-setupChanges') return afterTurn(known, part.data)
    const { forgotten, memories, tells, told } = part.data
    if (tells === 'whole') return told
    const named = [...forgotten, ...memories.map(({ name }) => name)]
    return mergeChanges(known, Object.fromEntries(named.map((name) => [name, forgotten.includes(name) ? null : (told[name] ?? null)])))
  }, {})
}

/** When the person undoes a turn, the note on that tells that the turn's memories are forgotten. */
function afterTurn(known: Digests, { changes, memoryUndone, told }: DataParts['setupChanges']): Digests {
  const undone = memoryUndone ? changes.filter(({ memory }) => memory?.before === null) : []
  return mergeChanges(known, { ...told?.memory, ...Object.fromEntries(undone.map(({ name }) => [name, null])) })
}

/** Tells the agent its memories: all of them at first and after the window was cut, and later only what others changed. */
export const createMemoryPart: ContextPartMaker = async ({ chatId, createdAt, history, sessionId }) => {
  const [found, cut] = await Promise.all([listMemories(memoryFolder()), lastCutOf({ chatId, sessionId })])
  const memories = found.filter(({ isUnread }) => !isUnread)
  noteReading({ memories })
  const since = cut ? history.filter(({ id }) => id > cut) : history
  const known = lastToldMemory(since)
  const told = Object.fromEntries(memories.map((memory) => [memory.name, memoryDigest(memory)]))
  const changed = memories.filter(({ name }) => known[name] !== told[name])
  const names = new Set(found.map(({ name }) => name))
  const forgotten = Object.keys(known).filter((name) => !names.has(name))
  if (!changed.length && !forgotten.length) return []
  if (!found.length && !(await isReallyEmpty(memoryFolder()))) return []

  const sentAt = createdAt.getTime()
  // A chat that was told of no memory began when there was none, and knows what it saved itself. After a cut it has forgotten even that.
  const isTold = cut ? partsAfter(since, ['memory']).length > 0 : Object.keys(known).length > 0
  const isWhole = !isTold || !found.length || changed.length > MEMORIES_IN_NOTE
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
  // A memory file can be one very long line, and every chat is told of it.
  const shown = line.length > MEMORY_TEXT_MAX ? `${startOfText(line, MEMORY_TEXT_MAX)}…` : line
  return { at, name, text: shown, ...(from !== undefined && { from }) }
}
