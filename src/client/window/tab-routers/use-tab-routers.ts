import { useStore } from 'jotai'
import { useEffect, useLayoutEffect } from 'react'
import type { AppTab } from '../../../shared/kept-tabs.ts'
import type { AppRouter } from '../../common/tabs/routers/create-router.ts'
import { createTabRouter, getRouterHistory } from '../../common/tabs/routers/create-tab-router.ts'
import { appTabsAtom } from '../../common/tabs/app-tabs/app-tabs-atom.ts'
import { getTabRouter, getTabRouters, pruneTabRouters, setTabRouter } from '../../common/tabs/app-tabs/strip-routers.ts'
import type { Store } from '../../common/tabs/app-tabs/walk-tab.ts'
import { setTabPathname } from '../../common/tabs/model/strip-model.ts'
import { sameHistory } from '../../common/tabs/model/tab-history.ts'

/**
 * Gives each strip tab a router. They are created during the render, so that the window's bar has the selected tab's router from the first
 * frame. Each router's position is saved with its tab, for the next launch and for other windows.
 */
export function useTabRouters(tabs: readonly AppTab[]): ReadonlyMap<string, AppRouter> {
  const store = useStore()
  for (const tab of tabs) ensureTabRouter(tab)
  const ids = tabs.map(({ id }) => id).join('\n')
  useLayoutEffect(() => {
    const drawn = ids.split('\n')
    const stops = drawn.map((id) => keepWhereItStands(store, id))
    return () => {
      for (const stop of stops) stop?.()
    }
  }, [ids, store])
  // Wait until the window no longer draws the closed tab.
  useEffect(() => pruneTabRouters(ids.split('\n')), [ids])
  return getTabRouters()
}

/** Returns a tab's router, and creates it if necessary. */
export function ensureTabRouter(tab: AppTab): AppRouter {
  const router = getTabRouter(tab.id) ?? createTabRouter(tab)
  setTabRouter(tab.id, router)
  return router
}

function keepWhereItStands(store: Store, id: string): (() => void) | undefined {
  const router = getTabRouter(id)
  const keep = () => {
    if (!router) return
    const [pathname, history] = [router.history.location.href, getRouterHistory(router)]
    store.set(appTabsAtom, (model) => {
      const tab = model.tabs.find((one) => one.id === id)
      const isKept = !tab || (tab.pathname === pathname && tab.history !== undefined && sameHistory(tab.history, history))
      return isKept ? model : setTabPathname(model, id, { pathname, history })
    })
  }
  return router?.history.subscribe(keep)
}
