import { createMemoryHistory } from '@tanstack/react-router'
import type { TabHistory } from '../../../../shared/kept-tabs.ts'
import { sharedQueryClient } from '../../base/rpc/query-client.ts'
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

declare module '@tanstack/history' {
  interface HistoryState {
    /** The tab still shows the same, under a new address. */
    isReaddressed?: boolean
  }
}

/** Changes the addresses in a tab's history without leading the tab anywhere. */
export function readdressRouter(router: AppRouter, change: (href: string) => string): void {
  const { history } = router
  const entries = routerEntries.get(router) ?? []
  for (const [index, href] of entries.entries()) if (index !== history.location.state.__TSR_index) entries[index] = change(href)
  const href = change(history.location.href)
  if (href === history.location.href) return
  history.replace(href, { isReaddressed: true })
  // A tab that isn't drawn doesn't follow its history, and would show the old address when it is next selected.
  void router.load()
}

/** Returns a tab router's history in the form in which it is stored with the tab. */
export function getRouterHistory(router: AppRouter): TabHistory {
  const { location } = router.history
  return { entries: [...(routerEntries.get(router) ?? [location.href])], index: location.state.__TSR_index }
}
