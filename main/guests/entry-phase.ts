export type EntryPhase = 'pending' | 'binding' | 'bound' | 'settled' | 'removed'
type PhaseEvent = 'willAttach' | 'didAttach' | 'loadSettled' | 'removed' | 'attachTimedOut'

const NEXT: Record<EntryPhase, Partial<Record<PhaseEvent, EntryPhase>>> = {
  pending: { willAttach: 'binding', attachTimedOut: 'removed', removed: 'removed' },
  binding: { didAttach: 'bound', attachTimedOut: 'removed', removed: 'removed' },
  bound: { loadSettled: 'settled', removed: 'removed' },
  settled: { removed: 'removed' },
  removed: { removed: 'removed' },
}

/**
 * The phase after an event. Undefined if the event doesn't fit the phase, for example if a window asks for a page that another one has.
 * Only a page that no window has created yet can time out.
 */
export const nextEntryPhase = (phase: EntryPhase, event: PhaseEvent): EntryPhase | undefined => NEXT[phase][event]

/** Moves the entry to its next phase, if the event fits. Returns whether it did. */
export function advanceEntry(entry: { phase: EntryPhase }, event: PhaseEvent): boolean {
  const next = nextEntryPhase(entry.phase, event)
  if (next) entry.phase = next
  return next !== undefined
}
