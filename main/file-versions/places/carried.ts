import path from 'node:path'

type Move = { from: string; to: string; id?: string }
/** By where each thing was. */
export type Moves = ReadonlyMap<string, Move>
export const movesFrom = (moves: readonly Move[]): Moves => new Map(moves.map((move) => [move.from, move]))

/** The innermost of the moved things that holds a place. */
export function holderOf(place: string, moves: Moves): Move | undefined {
  if (!moves.size) return undefined
  for (let around = place; ; around = path.dirname(around)) {
    const move = moves.get(around)
    if (move || around === path.dirname(around)) return move
  }
}

/** Where a place is once things were moved, each with all that is in it. What is held by one of `but` stays. */
export function carried(place: string, moves: Moves, but?: ReadonlySet<string>): string {
  const move = holderOf(place, moves)
  return move && !(move.id !== undefined && but?.has(move.id)) ? move.to + place.slice(move.from.length) : place
}
