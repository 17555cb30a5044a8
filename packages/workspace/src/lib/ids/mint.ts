import { decodeTime, monotonicFactory } from 'ulid'

const mint = monotonicFactory()
/** The earliest time for new ids, in milliseconds. */
let notBefore = 0

/**
 * The part of an id that sorts by time. The whole process shares one sequence, so ids always rise, even within the same millisecond or
 * after the clock was set back.
 */
export const nextUlid = (): string => mint(Math.max(Date.now(), notBefore))

/** When an id was made, by the clock of the computer that made it; in milliseconds since the epoch. */
export const idCreatedAt = (id: string): number => decodeTime(id.slice(-ULID_LENGTH))

/** How far ahead the clock of another computer may be. An id from even later is damaged or invented. */
const AHEAD_MS = 366 * 24 * 60 * 60_000

/**
 * Makes all new ids sort after this one. New messages must come last in their chat, even if an earlier run or another computer had a clock
 * that was ahead.
 */
export const goOnAfter = (id: string): void => goOnAfterMoment(idCreatedAt(id))

export function goOnAfterMoment(made: number): void {
  if (made >= notBefore && made < Date.now() + AHEAD_MS) notBefore = made + 1
}

/** Returns a time that sorts between all existing ids and all future ones. This is `moment`, unless the clock is behind existing ids. */
export function momentAmongIds(moment: number): number {
  const made = idCreatedAt(nextUlid())
  const among = made > Date.now() ? Math.max(made, moment) : moment
  goOnAfterMoment(among)
  return among
}

const ULID_LENGTH = 26
