import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { pageEdits } from '../page-edits.ts'
import type { GuestEntry } from '../guest-entry.ts'

/** Every command to a sleeping page waits for it to draw, but not longer than this. */
const WAKE_FRAME_TIMEOUT_MS = 3000
/** Resolves once the page draws again. Input that comes before its second frame is lost. */
const FRAME_PROBE = 'new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(() => drawn(true))))'

const wakes = new WeakMap<GuestEntry, Promise<void>>()

/** Whether the page is doing something that sleep would interrupt. */
export const isBusy = ({ capturesRunning, downloadsRunning, guestContents, usesDevices }: GuestEntry): boolean =>
  usesDevices ||
  pageEdits.of(guestContents) !== undefined ||
  capturesRunning > 0 ||
  downloadsRunning > 0 ||
  guestContents?.state().isAudible === true ||
  guestContents?.state().isInspected === true

export const mayGuestSleep = (entry: GuestEntry): boolean =>
  !entry.shown && !wakes.has(entry) && !isBusy(entry) && entry.guestContents?.state().isFullScreen === false

/**
 * Wakes a page. Settles once it draws, or turns out not to. Calls made meanwhile share the same wait. `tell` has the page's window show its
 * element again.
 */
export function wakeGuest(entry: GuestEntry, tell: () => void, logger: Logger): Promise<void> {
  const underWay = wakes.get(entry)
  if (underWay || !entry.asleep) return underWay ?? Promise.resolve()
  entry.asleep = false
  tell()
  const { guestContents } = entry
  if (!guestContents) return Promise.resolve()
  const start = Date.now()
  const probe = guestContents.window
    .whileDrawing(() => guestContents.command('Runtime.evaluate', { expression: FRAME_PROBE, awaitPromise: true }))
    .then(
      () => true,
      () => false,
    )
  const wake = withinTimeout(probe, WAKE_FRAME_TIMEOUT_MS, () => false).then((drawn) => {
    wakes.delete(entry)
    logger.info(`guest awake targetId=${entry.targetId} frame=${drawn ? 'yes' : 'no'} after=${Date.now() - start}ms`)
  })
  wakes.set(entry, wake)
  return wake
}
