import { once } from 'node:events'
import type { AtStake, EndingScope } from '../../../src/shared/at-stake-words.ts'

/** Where each recording is made. */
type Place = { windowId?: string; tabId?: string }
const held = new Set<Place>()

/** What windows are recording. If they or the tab closed now, those words would be lost. */
export const heldRecordings = (scope: EndingScope): AtStake[] =>
  Array.from(held)
    .filter(({ tabId, windowId }) => scope.kind === 'app' || scope.id === { window: windowId, page: tabId, chat: undefined }[scope.kind])
    .map(() => ({ kind: 'dictation', name: 'Your dictation', fate: 'lost' }))

/** Counts a recording until the caller ends it or its window closes. Yields once, when it has been counted. */
export async function* holdRecording(place: Place, signal = new AbortController().signal): AsyncGenerator<true, void, void> {
  const own = { ...place }
  held.add(own)
  try {
    yield true
    if (!signal.aborted) await once(signal, 'abort')
  } finally {
    held.delete(own)
  }
}
