import { placeOfId } from '@tesselwick/workspace/lib/ids/id-order.ts'
import { joinedMidTurn } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { opensTurn } from '@tesselwick/workspace/lib/transcript/turns/opener.ts'
import { turnsOf, type TurnCache } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import { shareEqualDeep } from '../../../../kit/tools/share-equal-deep.ts'
import type { ChatSeparator } from '../notes/separator.tsx'
import { placeTurns, type PlacedTurn } from './transcript-layout.ts'

type Given = { hasOlder: boolean; isRunning: boolean; messages: readonly TranscriptMessage[]; sessionId: SessionId }

/**
 * How many turns above a change are placed again. A turn depends on its neighbours, but never on more than this many messages from the
 * person, apart from those that arrived during a reply.
 */
const TURNS_LOOKED_AT = 3

/**
 * Returns a function that places a transcript's messages into turns. It reuses what hasn't changed since the last call: turns stay the same
 * objects, and a new piece of a reply costs the same however long the transcript is.
 */
export function createTranscriptPlacing(): (given: Given) => readonly PlacedTurn[] {
  const cache: TurnCache = new Map()
  const separators = new Map<string, ChatSeparator>()
  let last: (Given & { placed: readonly PlacedTurn[] }) | undefined

  return function placed(given) {
    const { hasOlder, isRunning, messages, sessionId } = given
    const isSameStart = last?.hasOlder === hasOlder && last.sessionId === sessionId
    const start = last && isSameStart ? startOfChange(last.messages, messages) : 0
    const kept = start && last ? last.placed.slice(0, placeOfId(last.placed, messages[start].id)) : []
    const turns = turnsOf(start ? messages.slice(start) : messages, { isRunning, sessionId }, cache)
    const changed = placeTurns(turns, { above: kept, hasOlder }).map(({ separator, ...place }) => {
      if (!separator) return place
      const shared = shareEqualDeep(separators.get(place.turn.id), separator)
      separators.set(place.turn.id, shared)
      return { ...place, separator: shared }
    })
    last = { ...given, placed: kept.length ? [...kept, ...changed] : changed }
    return last.placed
  }
}

/** The index from which turns may have changed. It is the start of a turn, some way above the first changed message. */
function startOfChange(before: readonly TranscriptMessage[], messages: readonly TranscriptMessage[]): number {
  let place = 0
  while (place < messages.length && messages[place] === before[place]) place++
  for (let opened = 0; place > 0 && opened < TURNS_LOOKED_AT;) {
    const message = messages[--place]
    if (opensTurn(message) && !joinedMidTurn(message)) opened++
  }
  return place
}
