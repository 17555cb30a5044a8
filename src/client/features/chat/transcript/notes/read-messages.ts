import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'

type Messages = readonly TranscriptMessage[]

/**
 * Reads something from a transcript's messages. It reads again only when a message that `counts` was added, removed or changed, so a
 * streaming reply costs the same however long the transcript is.
 */
export function createMessagesReader<Answer>(
  counts: (message: TranscriptMessage) => boolean,
  read: (messages: Messages, before: Answer | undefined) => Answer,
): (messages: Messages) => Answer {
  let known: Messages = []
  let answer = read(known, undefined)
  return (messages) => {
    let same = 0
    while (same < messages.length && messages[same] === known[same]) same++
    const hasChanged = known.slice(same).some(counts) || messages.slice(same).some(counts)
    known = messages
    if (hasChanged) answer = read(messages, answer)
    return answer
  }
}
