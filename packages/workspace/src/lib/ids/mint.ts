import { decodeTime, monotonicFactory } from 'ulid'

let mint = monotonicFactory()
let last = 0
/** If the clock is this far behind the last id, it has been set back. */
const SET_BACK_MS = 1000

/**
 * The part of an id that sorts by the computer's clock. The whole process shares one sequence, so ids rise even within the same millisecond.
 * Whatever is added to a chat gets its ids from the chat's own order (`new-ids.ts`).
 */
export function nextUlid(): string {
  const now = Date.now()
  if (now < last - SET_BACK_MS) mint = monotonicFactory()
  last = now
  return mint(now)
}

/**
 * The moment in an id, in milliseconds since the epoch. Within a chat, it tells the order. It is no time to show, or by which anything
 * expires.
 */
export const idCreatedAt = (id: string): number => decodeTime(id.slice(-ULID_LENGTH))

const ULID_LENGTH = 26
