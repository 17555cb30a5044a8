import { liveRange } from '../../../lib/find-highlights.ts'

/** Which of a turn's matches to take once it is drawn: `before` is its last too, the one above the match that the step left. */
export type Pick = 'first' | 'last' | 'before'
type FindStep<Turn> = { kind: 'none' } | { kind: 'drawn'; index: number } | { kind: 'load'; turn: Turn; pick: Pick }

type Standing<Turn> = {
  active: number
  /** How many matches are drawn. */
  drawn: number
  forward: boolean
  /** The turns with matches that are not drawn, oldest first, each with the number of drawn matches above it. */
  unloaded: readonly (Turn & { after: number })[]
}

/** Where a press of next or previous leads. Past the last match of the whole transcript comes its first. */
export function stepFind<Turn>({ active, drawn, forward, unloaded }: Standing<Turn>): FindStep<Turn> {
  // A step crosses the room between two drawn matches, and from an end also that at the other end.
  const room = Math.min(forward ? active + 1 : active, drawn)
  const isAtEnd = room === (forward ? drawn : 0)
  for (const crossed of isAtEnd ? [room, drawn - room] : [room]) {
    const standsThere = ({ after }: { after: number }) => after === crossed
    const turn = forward ? unloaded.find(standsThere) : unloaded.findLast(standsThere)
    if (turn) return { kind: 'load', turn, pick: forward ? 'first' : crossed < drawn ? 'before' : 'last' }
  }
  return drawn ? { kind: 'drawn', index: (forward ? room : room - 1 + drawn) % drawn } : { kind: 'none' }
}

/** Of the turns with matches, those that are not drawn. `turnsOfDrawn` names the turn of each drawn match; ids sort by time. */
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

/** The match that a load was for, among those of its turn. */
export const pickAfterLoad = (ranges: readonly StaticRange[], pick: Pick): StaticRange | undefined => ranges.at(pick === 'first' ? 0 : -1)

/** The place of the match that was current among those found anew: the same one, or the next that is left. */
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

/** A range whose text was taken out of the document stands nowhere, and before nothing. */
const startsBefore = (range: Range, other: Range): boolean =>
  range.startContainer.getRootNode() === other.startContainer.getRootNode() && range.compareBoundaryPoints(Range.START_TO_START, other) < 0
