import type { SessionMessage } from '../session-message/message.ts'
import { transcriptMessage, type TranscriptMessage } from './transcript-message.ts'

/** Reuses the results for unchanged messages, so that their turns needn't be built again. */
const drawn = new WeakMap<SessionMessage, readonly TranscriptMessage[]>()

/** Converts stored messages for the transcript, leaving out those that it doesn't show. */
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
