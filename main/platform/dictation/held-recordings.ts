import { once } from 'node:events'
import type { AtStake, EndingScope } from '../../../src/shared/at-stake.ts'

/** The window of each recording. */
const held = new Set<{ windowId: string | undefined }>()

/** What windows are recording. If they closed now, those words would be lost. */
export const heldRecordings = (scope: EndingScope): AtStake[] =>
  Array.from(held)
    .filter(({ windowId }) => scope.kind === 'app' || (scope.kind === 'window' && scope.id === windowId))
    .map(() => ({ kind: 'dictation', name: 'Your dictation', fate: 'lost' }))

/** Counts a recording until the caller ends it or its window closes. Yields once, when it has been counted. */
export async function* holdRecording(windowId?: string, signal = new AbortController().signal): AsyncGenerator<true, void, void> {
  const own = { windowId }
  held.add(own)
  try {
    yield true
    if (!signal.aborted) await once(signal, 'abort')
  } finally {
    held.delete(own)
  }
}
