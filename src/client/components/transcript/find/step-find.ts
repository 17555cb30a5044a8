/** Which match to take once older turns were loaded: the one above the first that was drawn before is `before`. */
export type Pick = 'first' | 'last' | 'before'
export type FindStep<Turn> = { kind: 'none' } | { kind: 'drawn'; index: number } | { kind: 'load'; turn: Turn; pick: Pick }

type Standing<Turn> = {
  active: number
  /** How many matches are drawn. */
  drawn: number
  forward: boolean
  /** The turns with matches above the drawn ones, oldest first. */
  unloaded: readonly Turn[]
}

/** Where a press of next or previous leads. Past the last match of the whole transcript comes its first. */
export function stepFind<Turn>({ active, drawn, forward, unloaded }: Standing<Turn>): FindStep<Turn> {
  const turn = forward ? unloaded.at(0) : unloaded.at(-1)
  if (!drawn) return turn === undefined ? { kind: 'none' } : { kind: 'load', turn, pick: forward ? 'first' : 'last' }
  if (forward ? active < drawn - 1 : active > 0) return { kind: 'drawn', index: forward ? active + 1 : Math.min(active, drawn) - 1 }
  if (turn !== undefined) return { kind: 'load', turn, pick: forward ? 'first' : 'before' }
  return { kind: 'drawn', index: forward ? 0 : drawn - 1 }
}

/** The match that a load was for, or -1 when none is drawn. `firstBefore` is where the first drawn match stood. */
export function pickAfterLoad(ranges: readonly Range[], pick: Pick, firstBefore: Range | undefined): number {
  if (pick === 'first') return ranges.length ? 0 : -1
  if (pick === 'last' || !firstBefore) return ranges.length - 1
  return ranges.findLastIndex((range) => startsBefore(range, firstBefore))
}

/** The place of the match that was current among those found anew: the same one, or the next that is left. */
export function keptPlace(ranges: readonly Range[], current: Range | undefined): number {
  if (!current) return 0
  const at = ranges.findIndex((range) => !startsBefore(range, current))
  return at < 0 ? Math.max(0, ranges.length - 1) : at
}

/** A range whose text was taken out of the document stands nowhere, and before nothing. */
export const startsBefore = (range: Range, other: Range): boolean =>
  range.startContainer.getRootNode() === other.startContainer.getRootNode() && range.compareBoundaryPoints(Range.START_TO_START, other) < 0
