import { useAtom } from 'jotai'
import { useEffect } from 'react'
import { APP_TABS_KEY, WINDOW_KEPT_FILE } from '../../../../shared/kept-files.ts'
import type { AppTab } from '../../../../shared/kept-tabs.ts'
import { keptAtom } from '../../../lib/kept-state.ts'
import type { AppRouter } from '../../../router/create-router.ts'
import { createTabRouter, getRouterHistory } from '../../../router/create-tab-router.ts'
import { freshTabsModel, readTabsModel, setTabPathname } from '../tab-model/strip-model.ts'

/** The window's tabs, as they are kept across launches. */
export const appTabsAtom = keptAtom(WINDOW_KEPT_FILE, APP_TABS_KEY, freshTabsModel(), readTabsModel)

const routers = new Map<string, AppRouter>()

/** The router of a tab, made when the tab first comes up. */
function routerOf(tab: AppTab): AppRouter {
  const router = routers.get(tab.id) ?? createTabRouter(tab)
  routers.set(tab.id, router)
  return router
}

/** The tab that is up, with the router that moves it. Where it goes is kept. */
export function useTabUp(): { tab: AppTab; router: AppRouter } | undefined {
  const [{ selectedId, tabs }, setTabs] = useAtom(appTabsAtom)
  const tab = tabs.find(({ id }) => id === selectedId)
  const router = tab && routerOf(tab)
  useEffect(() => {
    if (!router || selectedId === null) return undefined
    return router.history.subscribe(({ location }) =>
      setTabs((model) => setTabPathname(model, selectedId, { pathname: location.href, history: getRouterHistory(router) })),
    )
  }, [router, selectedId, setTabs])
  return tab && router && { tab, router }
}
