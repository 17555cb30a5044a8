import { createMemoryHistory } from '@tanstack/react-router'
import type { TabHistory } from '../../shared/kept-tabs.ts'
import { sharedQueryClient } from '../rpc/query-client.ts'
import { createRouter, type AppRouter } from './create-router.ts'

const routerEntries = new WeakMap<AppRouter, string[]>()

/** Creates a router at a tab's address, with the tab's history. */
export function createTabRouter({ history, pathname }: { history?: TabHistory; pathname: string }): AppRouter {
  // The history changes this array as the tab navigates.
  const entries = history?.entries.length ? [...history.entries] : [pathname]
  const index = history?.entries.length ? Math.min(Math.max(history.index, 0), entries.length - 1) : 0
  const memory = createMemoryHistory({ initialEntries: entries, initialIndex: index })
  // The history treats an index of 0 as missing and starts at the last entry.
  if (index === 0 && entries.length > 1) memory.go(1 - entries.length)
  const { router } = createRouter({ history: memory, queryClient: sharedQueryClient })
  routerEntries.set(router, entries)
  return router
}

/** Returns a tab router's history in the form in which it is stored with the tab. */
export function getRouterHistory(router: AppRouter): TabHistory {
  const { location } = router.history
  return { entries: [...(routerEntries.get(router) ?? [location.href])], index: location.state.__TSR_index }
}
