import { followStream } from '../base/rpc/follow-stream.ts'
import { rpcClient } from '../base/rpc/client.ts'
import { captureException } from '../base/capture.ts'
import {
  handleGuestNews,
  layParkedGuestsOut,
  noteFocusMoved,
  pooledGuest,
  provideGuestPool,
  rasterBudget,
  reconcile,
  setGuestSurface,
} from './pool.ts'
import type { GuestNews } from '../../../../main/guests/guest-news.ts'

let hasBegun = false

/** From now on, this window shows the web pages that the main process assigns to it. */
export function initBrowserPool(): void {
  if (hasBegun) return
  hasBegun = true
  const { browser } = rpcClient
  // Ignore errors: the next change reports the state again, and a page that is gone doesn't need it.
  const tell = (telling: Promise<unknown>) => void telling.catch(() => {})
  provideGuestPool({
    attach: (target) => tell(browser.attachGuest.call(target)),
    holdSpare: (name) => browser.events.sparePage.call({ name }),
    isCaretInText: (targetId) => browser.guest.isCaretInText.call({ targetId }).catch(() => false),
    reportShown: (targetId, isShown) => tell(browser.reportShown.call({ targetId, isShown })),
    reportEffectiveSurface: (targetId, size) => tell(browser.reportEffectiveSurface.call({ targetId, size })),
  })
  const follow = <Value>(subscribe: (signal: AbortSignal) => Promise<AsyncIterable<Value>>, take: (value: Value) => void) =>
    void followStream({ subscribe, take, signal: new AbortController().signal, onFailure: captureException })
  follow((signal) => browser.live.targets.call(undefined, { signal }), reconcile)
  follow(
    (signal) => browser.events.guests.call(undefined, { signal }),
    (news) => {
      handleGuestNews(news)
      openPageMenu(news)
    },
  )
  follow(
    (signal) => browser.events.guestSurface.call(undefined, { signal }),
    ({ size, targetId }) => setGuestSurface(targetId, size),
  )
  // Typing in the window also means that the person has left the page.
  for (const sign of ['focusin', 'pointerdown', 'input']) addEventListener(sign, noteFocusMoved, { capture: true, passive: true })
  const tellSize = () => tell(browser.reportRasterBudget.call(rasterBudget()))
  tellSize()
  addEventListener('resize', () => {
    tellSize()
    layParkedGuestsOut()
  })
}

/** The person opened the context menu of a page. Converts its position to one in the window. */
function openPageMenu({ targetId, ...news }: GuestNews): void {
  const pooled = pooledGuest(targetId)
  if (news.name !== 'menu' || !pooled) return
  const { element } = pooled.guest
  const { left, top, width } = element.getBoundingClientRect()
  const scale = (width / (element.offsetWidth || width)) * pooled.guest.zoom()
  const at = { x: left + news.event.x * scale, y: top + news.event.y * scale }
  void rpcClient.browser.openPageMenu.call({ targetId, at }).catch(() => {}) // The page has closed.
}
