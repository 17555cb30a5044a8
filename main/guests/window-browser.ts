import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'
import type { GuestEntry } from './guest-entry.ts'
import type { GuestKeeper } from './view-manager.ts'

const LOOK_EVERY_MS = 60_000
/** A page sleeps once nobody has looked at it, and no agent has worked in it, for this long. It keeps its state but draws nothing. */
const SLEEPS_AFTER_MS = 5 * 60_000

const idleMs = ({ hiddenAt, lastAgentCommandAt }: GuestEntry, now: number) => now - Math.max(hiddenAt, lastAgentCommandAt)

/** Puts hidden pages to sleep while the workspace is open. */
export function windowBrowserLogic(browser: Pick<GuestKeeper, 'entries' | 'sleepGuest'>, now: () => number = Date.now): () => void {
  const timer = setInterval(() => {
    for (const entry of browser.entries()) if (!entry.shown && idleMs(entry, now()) >= SLEEPS_AFTER_MS) browser.sleepGuest(entry.targetId)
  }, LOOK_EVERY_MS).unref()
  return () => clearInterval(timer)
}

/** How long the person hasn't seen a page. Undefined if it isn't loaded. Pages sleep, but never unload by themselves. */
export function tabLifetime(browser: Pick<GuestKeeper, 'entries'>, targetId: BrowserTargetId, now = Date.now()) {
  const entry = browser.entries().find((one) => one.targetId === targetId)
  if (!entry?.guestContents) return null
  return { drawn: entry.shown, unloadsInMs: null, hiddenForMs: entry.shown ? 0 : now - entry.hiddenAt }
}
