import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isDataPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { modelNotesOf } from './model-notes.ts'
import { stateOf, type NoteOptions, type StateName } from './state-notes.ts'

/** The texts of parts that read the same anywhere in a history, so each is computed once. */
export type ReadNotes = WeakMap<SessionMessagePart, string[]>

/** Returns a function that reads parts in the order of the history. A state is told only if it differs from the last one told. */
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
