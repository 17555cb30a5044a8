import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { GuestEntry } from './guest-entry.ts'
import type { GuestRecord } from './registry.ts'

/** A page that has just come, before its first load. */
export type BoundGuest = { entry: GuestEntry; guest: Guest; record: GuestRecord }

/** What a room hears of one page, in this order with what the manager itself does. One that throws is logged and stops nothing. */
export type GuestWatcher = {
  /** The main frame has another document, error pages included. */
  committed?(load: { url: string; httpResponseCode: number }): void
  /** The same within a document. */
  movedInPage?(load: { url: string }): void
  /** The back and forward list stands again after a commit. */
  historySettled?(): void
  failed?(load: { url: string; errorCode: number; errorDescription: string }): void
  /** The next load of that address brings back what was there. */
  restoring?(address: string): void
  /** The page is no more, or another takes its place. */
  gone?(): void
}
export type GuestBinder = (bound: BoundGuest) => GuestWatcher | void

const binders = new Set<GuestBinder>()

/** Has `binder` called for every page that comes from now on: how history, security, captures and the like reach pages. */
export function bindEach(binder: GuestBinder): () => void {
  binders.add(binder)
  return () => void binders.delete(binder)
}
export const guestBinders = (): readonly GuestBinder[] => Array.from(binders)
