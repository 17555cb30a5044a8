import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { Partition } from '@tesselwick/desktop/types/partitions.ts'
import { joint } from '@tesselwick/shared/joint.ts'
import type { GuestEntry } from './guest-entry.ts'
import type { GuestRecord } from './registry.ts'

/** A new page, before its first load. */
export type BoundGuest = { entry: GuestEntry; guest: Guest; record: GuestRecord }

/**
 * Called for each new page. A binder listens to events of the guest itself and adds its cleanup to `entry.disposers`. It may return a
 * watcher for what the guest doesn't report. If it throws, the error is logged and nothing else stops.
 */
export type GuestBinder = (bound: BoundGuest) => GuestWatcher | void
export type GuestWatcher = {
  /** The next load of that address restores an earlier page. */
  restoring?(address: string): void
  /** A window now shows the page. */
  shown?(): void
  /** Whether an agent is working in the page. */
  isWorkedIn?(): boolean
}

/** Connects history, security, captures and other features to pages. */
export const guestBinders = joint<readonly GuestBinder[]>('guestBinders', [])

/** Called with the session that all pages share, before the first page loads and again whenever the browser has been restarted. */
export type SessionBinder = (session: Partition) => void
/** Their handlers are called in the order in which the rooms were added. */
export const sessionBinders = joint<readonly SessionBinder[]>('sessionBinders', [])
