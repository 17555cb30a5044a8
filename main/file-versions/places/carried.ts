import path from 'node:path'

type Move = { from: string; to: string; id?: string }
/** By where each thing was. */
export type Moves = ReadonlyMap<string, Move>
export const movesFrom = (moves: readonly Move[]): Moves => new Map(moves.map((move) => [move.from, move]))

/**
 * Where a place is once things were moved, each with all that is in it. The innermost of them that holds it takes it along. `but` stays
 * out of it.
 */
export function carried(place: string, moves: Moves, but?: string): string {
  if (!moves.size) return place
  for (let around = place; ; around = path.dirname(around)) {
    const move = moves.get(around)
    if (move && (but === undefined || move.id !== but)) return move.to + place.slice(around.length)
    if (around === path.dirname(around)) return place
  }
}
