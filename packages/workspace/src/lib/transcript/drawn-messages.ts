import type { SessionMessage } from '../session-message/message.ts'
import { transcriptMessage, type TranscriptMessage } from './transcript-message.ts'

/** Frames share their messages, and turns are built again only for messages that are new objects. */
const drawn = new WeakMap<SessionMessage, readonly TranscriptMessage[]>()

/** Stored messages as a transcript draws them, without those that it leaves out. */
export function drawnMessages(stored: readonly SessionMessage[]): TranscriptMessage[] {
  return stored.flatMap((message) => {
    const known = drawn.get(message)
    if (known) return known
    const read = transcriptMessage(message)
    const messages = read ? [read] : []
    drawn.set(message, messages)
    return messages
  })
}
