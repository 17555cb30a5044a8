/*
 * Connects this window's page pool to the main process over RPC, once per window. Outgoing reports
 * go through callbacks handed to the pool before any stream is followed; incoming targets, guest
 * news and surface sizes arrive as streams that drive it. Focus and resize events feed it too.
 */
import { followStream } from '../../rpc/follow-stream.ts'
import { rpcClient } from '../../rpc/client.ts'
import { captureException } from '../exception-capture/capture.ts'
import { openPageMenu } from './open-page-menu.ts'
import { hearGuest, layParkedGuestsOut, noteFocusMoved, provideGuestPool, rasterBudget, reconcile, setGuestSurface } from './pool.ts'

let hasBegun = false

/** From now on this window draws the pages of the web that the main process wants in it. */
export function initBrowserPool(): void {
  if (hasBegun) return
  hasBegun = true
  const { browser } = rpcClient
  // Each is told again with the next change, and a page that went needs none.
  const tell = (telling: Promise<unknown>) => void telling.catch(() => {})
  provideGuestPool({
    attach: (target) => tell(browser.attachGuest.call(target)),
    // Not wrapped in `tell`: the spare page's code reads this stream, and drops the spare when the
    // call fails.
    holdSpare: (name) => browser.events.sparePage.call({ name }),
    reportShown: (targetId, isShown) => tell(browser.reportShown.call({ targetId, isShown })),
    reportEffectiveSurface: (targetId, size) => tell(browser.reportEffectiveSurface.call({ targetId, size })),
  })
  // Nothing keeps the controller, so these subscriptions are never aborted from here.
  const follow = <Value>(subscribe: (signal: AbortSignal) => Promise<AsyncIterable<Value>>, take: (value: Value) => void) =>
    void followStream({ subscribe, take, signal: new AbortController().signal, onFailure: captureException })
  follow((signal) => browser.live.targets.call(undefined, { signal }), reconcile)
  follow(
    (signal) => browser.events.guests.call(undefined, { signal }),
    (news) => {
      // The pool hears all news first; `openPageMenu` then ignores everything but "menu" for a
      // pooled page.
      hearGuest(news)
      openPageMenu(news)
    },
  )
  follow(
    (signal) => browser.events.guestSurface.call(undefined, { signal }),
    ({ size, targetId }) => setGuestSurface(targetId, size),
  )
  addEventListener('focusin', noteFocusMoved)
  const tellSize = () => tell(browser.reportRasterBudget.call(rasterBudget()))
  // `resize` fires only on a change, so the first budget is sent here.
  tellSize()
  addEventListener('resize', () => {
    tellSize()
    layParkedGuestsOut()
  })
}
