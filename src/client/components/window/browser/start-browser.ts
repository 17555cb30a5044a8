import { initBrowserNavigationNotices } from '../../../lib/browser-navigation-notices.ts'
import { initBrowserPool } from '../../../lib/guest-pool/init-browser-pool.ts'
import { pooledGuests } from '../../../lib/guest-pool/pool.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { providePageWithKeyboard } from '../commands/page-chords.ts'
import { stepPage } from './panel/page-steps.ts'

/** What a window needs for pages of the web, also for those that an agent opens out of sight. */
export function startBrowser(): void {
  initBrowserPool()
  initBrowserNavigationNotices((signal) => rpcClient.browser.events.navigationRefused.call(undefined, { signal }))
  providePageWithKeyboard(() => {
    const page = Array.from(pooledGuests()).find(({ state }) => state?.hasFocus)?.handle
    return page && { step: (direction) => stepPage(page.targetId, direction), guest: page }
  })
}
