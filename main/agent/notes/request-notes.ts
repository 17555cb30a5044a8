import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { systemNote } from '../../base/turns/system-note.ts'

// Notes that were sent with one request. They are stored on the reply to it and repeated just before that reply, so that the next request
// begins like this one and the provider's cache holds.

type RequestNote = DataParts['requestNote']

/** A budget is true only for one request, so it is never repeated. */
export const requestModelNote = (note: RequestNote): string | undefined => (note.kind === 'budget' ? undefined : requestNoteText(note))

/** Returns a note as the request carries it. A budget already has an element of its own. */
export const requestNoteText = ({ kind, text }: RequestNote): string => (kind === 'budget' ? text : systemNote`${text}`)

/**
 * Returns the notes of a request that must be stored. A step's own notes always are. Standing notes go with every request, and are stored
 * only if they say something new.
 */
export function notesToRecord(notes: readonly RequestNote[], recorded: readonly SessionMessage[], sessionId: string): RequestNote[] {
  const last = new Map<string, RequestNote>()
  for (const { parts } of recorded) {
    for (const part of parts) {
      if (part.type === 'data-requestNote' && part.metadata.sessionId === sessionId) last.set(part.data.kind, part.data)
    }
  }
  return notes.filter(({ kind, status, text }) => {
    const before = last.get(kind)
    if (!before || (kind !== 'budget' && kind !== 'rollover')) return true
    return kind === 'budget' ? status !== before.status : text !== before.text
  })
}
