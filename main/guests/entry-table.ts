import type { Logger } from '@tesselwick/shared/logger.ts'
import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'
import { publisher } from '../base/publisher.ts'
import { stopScreencast } from './captures/screencast.ts'
import { advanceEntry } from './entry-phase.ts'
import type { GuestEntry } from './guest-entry.ts'

export type EntryTable = {
  get: (targetId: BrowserTargetId) => GuestEntry | undefined
  all: () => GuestEntry[]
  /** Whether no other entry has replaced this one. */
  isCurrent: (entry: GuestEntry) => boolean
  add: (entry: GuestEntry) => GuestEntry
  /** Removes the page, or its place in a window. Everyone who follows the page is told once, and the window removes its element. */
  remove: (entry: GuestEntry) => void
}

/** Tells windows to read again which pages they should hold. */
export const notifyEntriesChanged = (): void => publisher.publish('browser.targets-changed', null)

/** The pages of the built-in browser, with one entry per target. */
export function createEntryTable(logger: Logger): EntryTable {
  const entries = new Map<BrowserTargetId, GuestEntry>()
  const isCurrent = (entry: GuestEntry) => entries.get(entry.targetId) === entry

  function tellAll(listeners: Set<() => void>, what: string, { targetId }: GuestEntry) {
    const all = Array.from(listeners)
    listeners.clear()
    for (const listener of all) {
      try {
        listener()
      } catch (error) {
        logger.error(`${what} threw targetId=${targetId}`, error)
      }
    }
  }

  return {
    get: (targetId) => entries.get(targetId),
    all: () => Array.from(entries.values()),
    isCurrent,
    add(entry) {
      entries.set(entry.targetId, entry)
      notifyEntriesChanged()
      return entry
    },
    remove(entry) {
      if (!isCurrent(entry) || entry.closing) return
      entry.closing = true
      tellAll(entry.detachListeners, 'detach listener', entry)
      entry.eventListeners.clear()
      stopScreencast(entry)
      tellAll(entry.disposers, 'disposer', entry)
      advanceEntry(entry, 'removed')
      if (!entry.attach.settled) entry.attach.reject(new Error(`agent browser target removed before attach: ${entry.targetId}`))
      entries.delete(entry.targetId)
      tellAll(entry.destructionListeners, 'destruction listener', entry)
      notifyEntriesChanged()
    },
  }
}
