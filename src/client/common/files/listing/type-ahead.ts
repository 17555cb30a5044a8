/** The letters typed to jump to a row, and the time of the last one. */
type TypeAheadState = { typed: string; at: number }
export const NO_TYPE_AHEAD: TypeAheadState = { typed: '', at: -Infinity }

/** A longer pause begins a new name. */
const TYPE_AHEAD_PAUSE_MS = 1000
/** Alphabetical order that ignores case and accents. */
const NAME_ORDER = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

export const isTypingAhead = ({ at }: TypeAheadState, now: number): boolean => now - at < TYPE_AHEAD_PAUSE_MS

/** Whether typed letters are the beginning of a name. */
export const beginsWith = (name: string, typed: string): boolean =>
  NAME_ORDER.compare(name.normalize().slice(0, typed.normalize().length), typed) === 0

/** The first name at or after the typed text in alphabetical order, or else the last name. A typo still ends up near the right name. */
export function typeAhead<Entry extends { name: string }>({
  char,
  entries,
  now,
  state,
}: {
  char: string
  entries: readonly Entry[]
  now: number
  state: TypeAheadState
}): { match: Entry | null; state: TypeAheadState } {
  const typed = isTypingAhead(state, now) ? state.typed + char : char
  let match: Entry | undefined
  for (const entry of entries) {
    if (match && NAME_ORDER.compare(entry.name, match.name) >= 0) continue
    if (NAME_ORDER.compare(entry.name, typed) >= 0) match = entry
  }
  if (!match) for (const entry of entries) if (!match || NAME_ORDER.compare(entry.name, match.name) > 0) match = entry
  return { match: match ?? null, state: { typed, at: now } }
}
