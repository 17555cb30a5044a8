import { foldersAround } from './on-disk.ts'

type Move = { from: string; to: string }
/** Keyed by where each thing was. */
export type Moves = ReadonlyMap<string, Move>
export const movesFrom = (moves: readonly Move[]): Moves => new Map(moves.map((move) => [move.from, move]))

/** Where a place is after the moves, each of which takes its contents along. */
export function carried(place: string, moves: Moves): string {
  const move = moves.size ? foldersAround(place).flatMap((each) => moves.get(each) ?? [])[0] : undefined
  return move ? move.to + place.slice(move.from.length) : place
}
