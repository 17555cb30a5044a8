import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { Partition } from '@tesselwick/desktop/types/partitions.ts'
import { joint } from '@tesselwick/shared/joint.ts'
import type { GuestEntry } from './guest-entry.ts'
import type { GuestRecord } from './registry.ts'

/** A page that has just come, before its first load. */
export type BoundGuest = { entry: GuestEntry; guest: Guest; record: GuestRecord }

/**
 * Called with each page that comes. It hears of the page from the guest itself, adds what is to be undone with the page to
 * `entry.disposers`, and may answer who hears and knows what no guest does. One that throws is logged and stops nothing.
 */
export type GuestBinder = (bound: BoundGuest) => GuestWatcher | void
export type GuestWatcher = {
  /** The next load of that address brings back what was there. */
  restoring?(address: string): void
  /** A window has it on screen now. */
  shown?(): void
  /** Whether an agent is at work in it. */
  isWorkedIn?(): boolean
}

/** How history, security, captures and the like reach pages. */
export const guestBinders = joint<readonly GuestBinder[]>('guestBinders', [])

/** Called with the session that all pages share, before the first page loads, and again if the browser had to be started anew. */
export type SessionBinder = (session: Partition) => void
/** Their handlers are asked in the order in which the rooms came. */
export const sessionBinders = joint<readonly SessionBinder[]>('sessionBinders', [])
