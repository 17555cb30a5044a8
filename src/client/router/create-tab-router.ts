import { createMemoryHistory } from '@tanstack/react-router'
import type { TabHistory } from '../../shared/kept-tabs.ts'
import { sharedQueryClient } from '../rpc/query-client.ts'
import { createRouter, type AppRouter } from './create-router.ts'

const routerEntries = new WeakMap<AppRouter, string[]>()

/** A router that stands where a tab stands, with the tab's way back and forward. */
export function createTabRouter({ history, pathname }: { history?: TabHistory; pathname: string }): AppRouter {
  // The history writes its steps into this list.
  const entries = history?.entries.length ? [...history.entries] : [pathname]
  const index = history?.entries.length ? Math.min(Math.max(history.index, 0), entries.length - 1) : 0
  const memory = createMemoryHistory({ initialEntries: entries, initialIndex: index })
  // It takes the first entry for none asked, and begins at the last.
  if (index === 0 && entries.length > 1) memory.go(1 - entries.length)
  const { router } = createRouter({ history: memory, queryClient: sharedQueryClient })
  routerEntries.set(router, entries)
  return router
}

/** A tab router's way back and forward, as it is kept with its tab. */
export function getRouterHistory(router: AppRouter): TabHistory {
  const { location } = router.history
  return { entries: [...(routerEntries.get(router) ?? [location.href])], index: location.state.__TSR_index }
}
