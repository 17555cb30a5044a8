import { liveRange } from './find-highlights.ts'

/**
 * Which match of a turn to take once the turn is drawn. `before` also takes the last one: the nearest above the match that the step started
 * from.
 */
export type Pick = 'first' | 'last' | 'before'
type FindStep<Turn> = { kind: 'none' } | { kind: 'drawn'; index: number } | { kind: 'load'; turn: Turn; pick: Pick }

type Standing<Turn> = {
  active: number
  /** How many matches are drawn. */
  drawn: number
  forward: boolean
  /** The turns with matches that aren't drawn, oldest first. `after` is the number of drawn matches above the turn. */
  unloaded: readonly (Turn & { after: number })[]
}

/** Finds where the next or previous button leads. After the last match of the transcript comes the first. */
export function stepFind<Turn>({ active, drawn, forward, unloaded }: Standing<Turn>): FindStep<Turn> {
  // A step first looks for undrawn turns in the gap that it crosses. Beyond the last drawn match, it also looks at the opposite end.
  const room = Math.min(forward ? active + 1 : active, drawn)
  const isAtEnd = room === (forward ? drawn : 0)
  for (const crossed of isAtEnd ? [room, drawn - room] : [room]) {
    const standsThere = ({ after }: { after: number }) => after === crossed
    const turn = forward ? unloaded.find(standsThere) : unloaded.findLast(standsThere)
    if (turn) return { kind: 'load', turn, pick: forward ? 'first' : crossed < drawn ? 'before' : 'last' }
  }
  return drawn ? { kind: 'drawn', index: (forward ? room : room - 1 + drawn) % drawn } : { kind: 'none' }
}

/** Returns the turns with matches that aren't drawn. `turnsOfDrawn` names the turn of each drawn match. Ids sort by time. */
export function placeUnloaded<Turn extends { id: string }>(
  turns: readonly Turn[],
  isDrawn: (id: string) => boolean,
  turnsOfDrawn: readonly (string | undefined)[],
): (Turn & { after: number })[] {
  let after = 0
  return turns.flatMap((turn) => {
    while (after < turnsOfDrawn.length && (turnsOfDrawn[after] ?? '') < turn.id) after++
    return isDrawn(turn.id) ? [] : { ...turn, after }
  })
}

/** Picks the match that a turn was loaded for. */
export const pickAfterLoad = (ranges: readonly StaticRange[], pick: Pick): StaticRange | undefined => ranges.at(pick === 'first' ? 0 : -1)

/** The index of the current match in a new search's results, or of the next remaining one if it is gone. */
export function keptPlace(ranges: readonly StaticRange[], current: Range | undefined): number {
  if (!current) return 0
  let [low, high] = [0, ranges.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (startsBefore(liveRange(ranges[middle]), current)) low = middle + 1
    else high = middle
  }
  return Math.max(0, Math.min(low, ranges.length - 1))
}

/** A range whose text was removed from the document has no position, and comes before nothing. */
const startsBefore = (range: Range, other: Range): boolean =>
  range.startContainer.getRootNode() === other.startContainer.getRootNode() && range.compareBoundaryPoints(Range.START_TO_START, other) < 0
