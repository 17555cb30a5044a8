import type { BrowserTabs } from '../openers/browser-tabs.ts'
import { addPages, replaceTab, sameAddress, selectedTabIn, tabsIn, visitInTab } from '../tab-model/group-model.ts'
import { isFreshTab, newScreenId, type WindowTab } from '../tab-model/window-tab.ts'
import type { WindowTabs } from '../use-window-tabs/window-tabs.ts'

/** What agents do with page tabs: nothing of it takes the keyboard. */
export type AskedPages = Pick<BrowserTabs, 'open' | 'openBehind' | 'openOrFocus' | 'restore'> & {
  /** Another page where the tab stands, which stays up or behind as it was. */
  pageInPlaceOf(tab: WindowTab, url: string | undefined): string
}

/** Has the main process make the page of a tab in this window. */
export type OpenPage = (page: { targetId: string; url?: string; restoreUrl?: string }) => Promise<unknown>

/** Page tabs by the window's tabs alone, each with its page. */
export function createAskedPages(windowTabs: WindowTabs, openPage: OpenPage): AskedPages {
  const visitTo = (url: string | undefined, id = newScreenId()) => ({
    id,
    openedAt: Date.now(),
    ...(url === undefined ? {} : { openedUrl: url, url }),
  })
  function begin(id: string, url: string | undefined): string {
    // A page that did not come says so in its tab.
    openPage({ targetId: id, ...(url === undefined ? {} : { url }) }).catch(() => {})
    return id
  }
  const open: AskedPages['open'] = (url, { group, replacing, show } = {}) => {
    const page = visitTo(url)
    windowTabs.openPage({
      page,
      ...(group === undefined ? {} : { group }),
      ...(replacing ? { replacing } : {}),
      ...(show === undefined ? {} : { select: show }),
    })
    return begin(page.id, url)
  }
  return {
    open,
    openBehind(url, group, id) {
      const page = visitTo(url, id)
      windowTabs.apply((state) => addPages(state, [{ ...page, group }]))
      return begin(page.id, url)
    },
    openOrFocus(url, { group = '', show } = {}) {
      const state = windowTabs.state()
      const same = tabsIn(state, group).find((tab) => tab.kind === 'page' && sameAddress(tab.url, url))
      if (same && show) windowTabs.select(same.id)
      if (same) return same.id
      const up = selectedTabIn(state, group)
      return open(url, { group, ...(show === undefined ? {} : { show }), ...(up && isFreshTab(up) ? { replacing: up } : {}) })
    },
    pageInPlaceOf(tab, url) {
      const page = visitTo(url)
      windowTabs.apply((state) => replaceTab(state, tab.id, visitInTab(tab, { ...page, kind: 'page' })))
      return begin(page.id, url)
    },
    restore(id) {
      const tab = windowTabs.state().tabs.find((one) => one.id === id)
      if (tab?.kind !== 'page') return false
      const { url } = tab
      openPage({ targetId: id, ...(url && url !== 'about:blank' ? { restoreUrl: url } : {}) }).catch(() => {})
      return true
    },
  }
}
