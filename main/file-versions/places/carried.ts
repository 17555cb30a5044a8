import path from 'node:path'

type Move = { from: string; to: string; id?: string }
/** Keyed by where each thing was. */
export type Moves = ReadonlyMap<string, Move>
export const movesFrom = (moves: readonly Move[]): Moves => new Map(moves.map((move) => [move.from, move]))

/** The innermost moved thing that contains a place. Ignores things whose id is in `but`. */
export function holderOf(place: string, moves: Moves, but?: ReadonlySet<string>): Move | undefined {
  if (!moves.size) return undefined
  for (let around = place; ; around = path.dirname(around)) {
    const move = moves.get(around)
    if (move && !(move.id !== undefined && but?.has(move.id))) return move
    if (around === path.dirname(around)) return undefined
  }
}

/** Where a place is after the moves, each of which takes its contents along. */
export function carried(place: string, moves: Moves, but?: ReadonlySet<string>): string {
  const move = holderOf(place, moves, but)
  return move ? move.to + place.slice(move.from.length) : place
}
