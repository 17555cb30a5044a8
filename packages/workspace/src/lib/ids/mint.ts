import { decodeTime, monotonicFactory } from 'ulid'

const mint = monotonicFactory()
/** No id may be made before this moment, in milliseconds. */
let notBefore = 0

/**
 * The time-sortable part of every id. One sequence for the whole process: ids minted in the same
 * millisecond, or after the clock was set back, still rise in the order in which they were made.
 */
export const nextUlid = (): string => mint(Math.max(Date.now(), notBefore))

/** When an id was made, by the clock of the computer that made it; in milliseconds since the epoch. */
export const madeAt = (id: string): number => decodeTime(id.slice(-ULID_LENGTH))

/** How far the clock that an id was made by may have been ahead: one from further on is damaged or made up. */
const AHEAD_MS = 366 * 24 * 60 * 60_000

/**
 * Has the sequence go on after an id that was read. What is said next in a chat must come last in it,
 * also when an earlier run or another computer had a clock that was ahead of this one.
 */
export const goOnAfter = (id: string): void => goOnAfterMoment(madeAt(id))

export function goOnAfterMoment(made: number): void {
  if (made >= notBefore && made < Date.now() + AHEAD_MS) notBefore = made + 1
}

/**
 * A moment between the ids made so far and those made from now on: the given one, unless the clock is behind them.
 */
export function momentAmongIds(moment: number): number {
  const made = madeAt(nextUlid())
  const among = made > Date.now() ? Math.max(made, moment) : moment
  goOnAfterMoment(among)
  return among
}

const ULID_LENGTH = 26
