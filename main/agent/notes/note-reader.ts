import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isDataPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { modelNotesOf } from './model-notes.ts'
import { stateOf, type NoteOptions, type StateName } from './state-notes.ts'

/** What parts read as wherever they stand: each is read once. */
export type ReadNotes = WeakMap<SessionMessagePart, string[]>

/** Reads parts in the order of the history: a state is told where it differs from the last one told. */
export function createNoteReader(options: NoteOptions, known: ReadNotes): (part: SessionMessagePart) => string[] {
  const told = new Map<StateName, string>()
  return (part) => {
    if (!isDataPart(part)) return []
    const notes = known.get(part) ?? modelNotesOf(part, options)
    known.set(part, notes)
    const state = stateOf(part)
    if (!state) return notes
    const [note] = notes
    if (told.get(state.name) === note || (state.isEmpty() && !told.has(state.name))) return []
    told.set(state.name, note)
    return notes
  }
}
