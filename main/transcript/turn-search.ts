import { foldText } from '@tesselwick/shared/folding.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { turnWords } from '@tesselwick/workspace/lib/transcript/step-lines.ts'
import { transcriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { opensTurn } from '@tesselwick/workspace/lib/transcript/turns/opener.ts'
import { turnsOf } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import { createPause } from '../base/pauses.ts'

/** A turn that contains the words, identified by its first message. Counts the matches that are visible and those in its folded part. */
type TurnMatches = { id: string; shown: number; folded: number }
type TurnText = { id: string; shown: string[]; folded: string[] }

/** Cached texts of searched turns, by the turn's last message. A changed message is a new object, so its cache entry no longer applies. */
const known = new WeakMap<SessionMessage, { messages: number; next: SessionMessage | undefined; texts: TurnText[] }>()

/** Returns the turns of a session that contain some words, oldest first. */
export async function searchTurns(
  messages: readonly SessionMessage[],
  { query, sessionId, signal }: { query: string; sessionId: SessionId; signal?: AbortSignal | undefined },
): Promise<TurnMatches[]> {
  const wanted = foldText(query)
  if (!wanted) return []
  const found: TurnMatches[] = []
  const pause = createPause()
  let start = 0
  for (let end = 1; end <= messages.length; end++) {
    if (end < messages.length && !opensTurn(messages[end])) continue
    for (const { folded, id, shown } of textsOf(messages.slice(start, end), messages[end], sessionId)) {
      const counts = { shown: countIn(shown, wanted), folded: countIn(folded, wanted) }
      if (counts.shown || counts.folded) found.push({ id, ...counts })
    }
    start = end
    await pause()
    if (signal?.aborted) return []
  }
  return found
}

/**
 * `next` is the message that begins the following turn. It affects what is folded, for example if the person wrote without waiting for the
 * reply.
 */
function textsOf(slice: readonly SessionMessage[], next: SessionMessage | undefined, sessionId: SessionId): TurnText[] {
  const last = slice[slice.length - 1]
  const before = known.get(last)
  if (before?.messages === slice.length && before.next === next) return before.texts
  const turns = turnsOf(
    [...slice, ...(next ? [next] : [])].flatMap((message) => transcriptMessage(message) ?? []),
    { isRunning: false, sessionId },
  )
  const texts = turns.slice(0, next && -1).map((turn): TurnText => {
    const { folded, shown } = turnWords(turn)
    return { id: turn.id, shown: shown.map(foldText), folded: folded.map(foldText) }
  })
  known.set(last, { messages: slice.length, next, texts })
  return texts
}

const countIn = (texts: readonly string[], wanted: string): number =>
  texts.reduce((count, text) => count + text.split(wanted).length - 1, 0)
