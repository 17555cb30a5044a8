import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'
import type { GuestEntry } from './guest-entry.ts'
import type { GuestKeeper } from './view-manager.ts'

const LOOK_EVERY_MS = 60_000
/** A page that nobody has looked at for so long, nor any agent worked in, sleeps: it keeps all it holds and draws nothing. */
const SLEEPS_AFTER_MS = 5 * 60_000

const idleMs = ({ hiddenAt, lastAgentCommandAt }: GuestEntry, now: number) => now - Math.max(hiddenAt, lastAgentCommandAt)

/** Puts pages out of sight to sleep, for as long as the workspace is open. */
export function windowBrowserLogic(browser: Pick<GuestKeeper, 'entries' | 'sleepGuest'>, now: () => number = Date.now): () => void {
  const timer = setInterval(() => {
    for (const entry of browser.entries()) if (!entry.shown && idleMs(entry, now()) >= SLEEPS_AFTER_MS) browser.sleepGuest(entry.targetId)
  }, LOOK_EVERY_MS).unref()
  return () => clearInterval(timer)
}

/** How long a page has been out of the person's sight; nothing for one that is not loaded. Pages sleep, none unloads by itself. */
export function tabLifetime(browser: Pick<GuestKeeper, 'entries'>, targetId: BrowserTargetId, now = Date.now()) {
  const entry = browser.entries().find((one) => one.targetId === targetId)
  if (!entry?.guestContents) return null
  return { drawn: entry.shown, unloadsInMs: null, hiddenForMs: entry.shown ? 0 : now - entry.hiddenAt }
}
