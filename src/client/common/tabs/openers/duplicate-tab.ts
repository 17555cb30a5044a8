import type { AppTab } from '../../../../shared/kept-tabs.ts'
import { BROWSER_HREF, matchScreen } from '../../../../shared/screen-routes.ts'
import { newSiteGroup, pageHrefOf, siteGroupOf } from '../../../../shared/tab-groups.ts'
import type { AppTabs } from '../app-tabs/app-tabs.ts'
import type { WindowTabs } from '../window-tabs/window-tabs.ts'
import type { LateBrowserTabs } from './browser-tabs.ts'

type DuplicateServices = {
  appTabs: Pick<AppTabs, 'duplicate'>
  browser: LateBrowserTabs
  windowTabs: Pick<WindowTabs, 'selectedTabIn'>
}

/** Opens a copy of a strip tab beside it. Two tabs can't share a page, so the copy loads the page again. */
export function duplicateTab({ id, pathname }: AppTab, { appTabs, browser, windowTabs }: DuplicateServices): void {
  const screen = matchScreen(pathname)
  if (screen.kind !== 'site') return appTabs.duplicate(id)
  const up = windowTabs.selectedTabIn(siteGroupOf(screen.id))
  if (up?.kind !== 'page') return appTabs.duplicate(id, BROWSER_HREF)
  return browser.whenThere(() => {
    const group = newSiteGroup()
    browser.now()?.open(up.url, { group, show: true })
    appTabs.duplicate(id, pageHrefOf(group))
  })
}
