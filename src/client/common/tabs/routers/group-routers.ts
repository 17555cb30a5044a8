import { sameHref } from '../../../../shared/screen-routes.ts'
import type { TabHistory } from '../../../../shared/kept-tabs.ts'
import type { AppRouter } from './create-router.ts'
import { createTabRouter, getRouterHistory } from './create-tab-router.ts'
import type { ScreenTab } from '../model/window-tab.ts'

export type TabMoved = (id: string, moved: { history: TabHistory; href: string }) => void

/** The routers of screen tabs in groups, by tab id. `stop` ends a router's reports. The routers are kept only here. */
const routers = new Map<string, { router: AppRouter; stop: () => void }>()

export const getGroupTabRouter = (id: string): AppRouter | undefined => routers.get(id)?.router
export const groupTabRouters = (): AppRouter[] => Array.from(routers.values(), ({ router }) => router)
export const groupTabRouterIds = (): string[] => Array.from(routers.keys())

function setGroupTabRouter(id: string, router: AppRouter, onMoved: TabMoved): void {
  routers.get(id)?.stop()
  const stop = router.history.subscribe(() => onMoved(id, { history: getRouterHistory(router), href: router.history.location.href }))
  routers.set(id, { router, stop })
}

export function deleteGroupTabRouter(id: string): void {
  routers.get(id)?.stop()
  routers.delete(id)
}

/** Returns the router for a tab. If the tab has been sent elsewhere without its router, creates a new one at the tab's address. */
export function backGroupTab({ history, href, id }: ScreenTab, onMoved: TabMoved): AppRouter {
  const current = getGroupTabRouter(id)
  if (current && sameHref(current.history.location.href, href)) return current
  const router = createTabRouter({ pathname: href, ...(history ? { history } : {}) })
  setGroupTabRouter(id, router, onMoved)
  return router
}
