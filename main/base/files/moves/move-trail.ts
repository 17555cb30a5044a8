import path from 'node:path'
import { comparedPath, hostPathWithin } from '@tesselwick/shared/host-path-within.ts'

/** Where a thing was and is, as absolute paths with links followed. */
export type Places = { from: string; to: string }

/** Something that left one place for another; `at` is the time in milliseconds. */
export type NotedMove = Places & { at: number; isTrashed?: boolean | undefined }

/** Finds where things went, by moves in the order in which they were made. The cost depends on the depth of a path, not on their number. */
export class MoveTrail {
  readonly #moves: NotedMove[] = []
  /** The moves that left or reached a path, by their numbers. */
  readonly #touching = new Map<string, number[]>()

  constructor(moves: readonly NotedMove[] = []) {
    for (const move of moves) this.add(move)
  }

  add(move: NotedMove): void {
    for (const place of new Set([keyOf(move.from), keyOf(move.to)])) {
      const numbers = this.#touching.get(place)
      if (numbers) numbers.push(this.#moves.length)
      else this.#touching.set(place, [this.#moves.length])
    }
    this.#moves.push(move)
  }

  /**
   * Where the things went that were at a place, those that left it last first. With `since`, only the one that was there at that time.
   * Leaves out what is in the trash, and things whose place something else has taken since: nobody said what became of them.
   */
  *placesAfter(place: string, since?: number): Generator<string> {
    const leaving = this.#touchingOrAbove(place).filter((number) => isLeaving(this.#moves[number], place))
    const first = since === undefined ? undefined : leaving.findLast((number) => this.#moves[number].at >= since)
    for (const number of since === undefined ? leaving : first === undefined ? [] : [first]) {
      const end = this.#endOf(placeAfter(place, this.#moves[number])!, number)
      if (end !== undefined) yield end
    }
  }

  #endOf(start: string, after: number): string | undefined {
    let place = start
    for (let last = after; ;) {
      const next = this.#touchingOrAbove(place).findLast((number) => number > last)
      if (next === undefined) return this.#moves[last].isTrashed ? undefined : place
      const on = placeAfter(place, this.#moves[next])
      if (on === undefined) return undefined
      place = on
      last = next
    }
  }

  /** The latest first. */
  #touchingOrAbove(place: string): number[] {
    const numbers: number[] = []
    for (let key = keyOf(place); ; key = path.dirname(key)) {
      numbers.push(...(this.#touching.get(key) ?? []))
      if (key === path.dirname(key)) return numbers.toSorted((one, other) => other - one)
    }
  }
}

/** Where a move took a path; undefined if the path was neither moved nor in what was moved. */
export function placeAfter(place: string, { from, to }: Places): string | undefined {
  const below = hostPathWithin(from, place)
  return below === null ? undefined : below === '/' ? to : path.join(to, below)
}

const keyOf = (place: string) => comparedPath(place, process.platform)
const isLeaving = (move: NotedMove, place: string) => hostPathWithin(move.from, place) !== null
