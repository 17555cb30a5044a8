import { initBrowserNavigationNotices } from '../../common/pages/browser-navigation-notices.ts'
import { initBrowserPool } from '../../common/pages/init-browser-pool.ts'
import { pooledGuests } from '../../common/pages/pool.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { providePageWithKeyboard } from '../../common/tabs/page-chords.ts'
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
