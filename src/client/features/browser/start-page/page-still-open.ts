import type { createStore } from 'jotai'
import { matchScreen } from '../../../../shared/screen-routes.ts'
import { pageHrefOf, siteGroupOf } from '../../../../shared/tab-groups.ts'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { replaceTab, sameAddress, stepTabVisit, tabsIn } from '../../../common/tabs/model/group-model.ts'
import { historyOf } from '../../../common/tabs/model/strip-model.ts'
import type { WindowTab } from '../../../common/tabs/model/window-tab.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'

type Store = ReturnType<typeof createStore>

/** The address of the last site in the selected strip tab's history that still shows a page. */
export function openSiteOf(store: Store, url: string): string | undefined {
  const { selectedId, tabs } = store.get(appTabsAtom)
  const up = tabs.find(({ id }) => id === selectedId)
  const state = store.get(windowTabsAtom)
  const sites = (up ? historyOf(up).entries : []).flatMap((step) => {
    const screen = matchScreen(step)
    return screen.kind === 'site' ? [siteGroupOf(screen.id)] : []
  })
  const site = sites.findLast((group) => tabsIn(state, group).some((tab) => shows(tab, url)))
  return site === undefined ? undefined : pageHrefOf(site)
}

/** Takes a group tab to a page in its history that is still open. Returns whether there is one. */
export function stepToOpenPage(store: Store, tab: WindowTab, url: string): boolean {
  for (const direction of [-1, 1] as const)
    for (let next = stepTabVisit(tab, direction); next; next = stepTabVisit(next, direction)) {
      if (!shows(next, url)) continue
      const page = next
      store.set(windowTabsAtom, (state) => replaceTab(state, tab.id, page))
      return true
    }
  return false
}

const shows = (tab: WindowTab, url: string) => tab.kind === 'page' && sameAddress(tab.url, url)
