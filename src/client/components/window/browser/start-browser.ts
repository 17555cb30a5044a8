import { initBrowserNavigationNotices } from '../../../lib/browser-navigation-notices.ts'
import { initBrowserPool } from '../../../lib/guest-pool/init-browser-pool.ts'
import { pooledGuests } from '../../../lib/guest-pool/pool.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { providePageWithKeyboard } from '../commands/page-chords.ts'
import { stepPage } from './panel/page-steps.ts'

/** Starts what a window needs for web pages, including those that an agent opens in the background. */
export function startBrowser(): void {
  initBrowserPool()
  initBrowserNavigationNotices((signal) => rpcClient.browser.events.navigationRefused.call(undefined, { signal }))
  providePageWithKeyboard(() => {
    const page = Array.from(pooledGuests()).find(({ state }) => state?.hasFocus)?.handle
    return page && { step: (direction) => stepPage(page.targetId, direction), guest: page }
  })
}
