import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import type { PartId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { developerNotes, type DeveloperNote, type DeveloperNoteBody } from '@tesselwick/workspace/lib/transcript/developer-notes.ts'
import { drawnMessages } from '@tesselwick/workspace/lib/transcript/drawn-messages.ts'
import { turnsOf, type TurnCache } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { shellPath } from '../../shell/paths/spelling.ts'
import { withStoppedToolCallModelText } from '../notes/hand-off.ts'
import { createNoteReader, type ReadNotes } from '../notes/note-reader.ts'
import { requestNoteText } from '../notes/request-notes.ts'
import { isSaid } from '../request/model-messages.ts'
import { isAtWork } from '../tasks/child-tasks.ts'

/** Returns a function that reads a session's notes. It reads only what changed since the last call. */
export function createNotesReading({ chatId, sessionId }: OfSession): () => Promise<DeveloperNote[]> {
  const turnCache: TurnCache = new Map()
  const known: ReadNotes = new WeakMap()
  return async () => {
    const read = await ChatReads.transcript({ chatId, sessionId })
    if (!read.ok) return []
    const turns = turnsOf(drawnMessages(read.value), { isRunning: isAtWork(chatId, sessionId), sessionId }, turnCache)
    const told = partsWithWords(read.value, known)
    return developerNotes(read.value, { isNote: (part) => told.has(part) || detailOf(part) !== undefined, sessionId, turns })
  }
}

/** Returns the contents of one note's card, or null if the session has no such note. */
export async function readNoteBody({ chatId, note, sessionId }: OfSession & { note: PartId }): Promise<DeveloperNoteBody | null> {
  const read = await ChatReads.transcript({ chatId, sessionId })
  if (!read.ok) return null
  const at = read.value.findIndex(({ parts }) => parts.some(({ metadata }) => metadata.id === note))
  const part = read.value.at(at)?.parts.find(({ metadata }) => metadata.id === note)
  if (!part) return null
  const detail = detailOf(part)
  if (detail !== undefined) return { detail, wasSent: false }
  const text = partsWithWords(read.value).get(part)
  return text === undefined ? null : { text, wasSent: wasSent(part, read.value.slice(at)) }
}

/** Returns the parts that the model reads as words of the app, with those words. */
function partsWithWords(messages: readonly SessionMessage[], known: ReadNotes = new WeakMap()): Map<SessionMessagePart, string> {
  const notesOf = createNoteReader({ shellPath }, known)
  const words = new Map<SessionMessagePart, string>()
  for (const part of messages.flatMap(({ parts }) => parts)) {
    const read = part.type === 'data-requestNote' ? [requestNoteText(part.data)] : (stoppedCall(part) ?? notesOf(part))
    if (read.length) words.set(part, read.join('\n\n'))
  }
  return words
}

/** Returns what the model reads for a stopped call, which differs from what the person sees. */
function stoppedCall(part: SessionMessagePart): string[] | undefined {
  const read = withStoppedToolCallModelText(part)
  return read !== part && 'errorText' in read && read.errorText !== undefined ? [read.errorText] : undefined
}

/** Describes a part that the model was never told in words. */
function detailOf(part: SessionMessagePart): string | undefined {
  switch (part.type) {
    case 'data-contextRollover': {
      const { droppedMessages, retainedUserMessages, summary } = part.data
      const figures = `Messages left out: ${droppedMessages}\nMessages of the person’s kept: ${retainedUserMessages}`
      return summary ? `${figures}\n\n${summary}` : figures
    }
    case 'data-requestFailure':
      return part.data.message
    case 'data-toolResultsCleared':
      return `Results cleared: ${part.data.results}\nLast message cleared: ${part.data.through}`
    case 'data-unknown':
      return `${part.data.originalType}: ${part.data.reason}`
    default:
      return undefined
  }
}

/** Whether a part has reached the model. That is so once a reply follows it, or for a request's own notes, once their reply has content. */
function wasSent(part: SessionMessagePart, [own, ...later]: readonly SessionMessage[]): boolean {
  const replies = part.type === 'data-requestNote' ? [own, ...later] : later
  return replies.some(({ parts, role }) => role === 'assistant' && isSaid(parts))
}
