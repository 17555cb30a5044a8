import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { systemNote } from '../../base/turns/system-note.ts'

// Texts that went out with one request. They are kept on the reply that they led to and are told again just
// before it, so that the next request begins with this one.

type RequestNote = DataParts['requestNote']

/** A budget is true for one request alone: it stands at the very end and is never told again. */
export const requestModelNote = (note: RequestNote): string | undefined => (note.kind === 'budget' ? undefined : requestNoteText(note))

/** As the request carries it. The budget's notice has an element of its own. */
export const requestNoteText = ({ kind, text }: RequestNote): string => (kind === 'budget' ? text : systemNote`${text}`)

/**
 * Which notes of a request are kept. A step's own always are; the standing ones go with every request and are
 * kept where they say something new.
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
