import { useAtomValue } from 'jotai'
import { useEffect, useMemo } from 'react'
import { appTabsAtom } from '../app-tabs/app-tabs-atom.ts'
import { composeGroupsAtom } from '../compose-windows/compose-state.ts'
import { screenMoved } from '../tab-model/group-model.ts'
import type { WindowTab } from '../tab-model/window-tab.ts'
import { groupOfHref } from '../use-window-tabs/group-on-screen.ts'
import { useWindowTabActions } from '../use-window-tabs/use-window-tabs.ts'
import { windowTabsAtom } from '../use-window-tabs/window-tabs-atom.ts'
import { backGroupTab, deleteGroupTabRouter, groupTabRouterIds, type TabMoved } from './group-routers.ts'

/**
 * Backs screen tabs of groups with routers of their own, and tells where each of them goes. A router reports to the `onMoved` that it
 * was made with, so this has to stay the same.
 */
function useGroupTabRouters(tabs: readonly WindowTab[], onMoved: TabMoved): void {
  const screens = tabs.filter((tab) => tab.kind === 'screen')
  for (const tab of screens) backGroupTab(tab, onMoved)
  const ids = screens.map(({ id }) => id).join('\n')
  // After the change that closed a tab is on screen.
  useEffect(() => {
    const drawn = new Set(ids.split('\n'))
    for (const id of groupTabRouterIds()) if (!drawn.has(id)) deleteGroupTabRouter(id)
  }, [ids])
}

/** Those of the groups on which this window's strip and its small windows stand; the thousands of others wait as they are kept. */
export function useWindowGroupRouters(): void {
  const { apply } = useWindowTabActions()
  const { tabs: strip } = useAtomValue(appTabsAtom)
  const { tabs } = useAtomValue(windowTabsAtom)
  const floating = useAtomValue(composeGroupsAtom)
  const standing = useMemo(() => {
    const groups = new Set([...strip.map(({ pathname }) => groupOfHref(pathname)), ...floating])
    return tabs.filter(({ group }) => group !== undefined && groups.has(group))
  }, [floating, strip, tabs])
  const keep = useMemo((): TabMoved => (id, moved) => apply((state) => screenMoved(state, id, moved)), [apply])
  useGroupTabRouters(standing, keep)
}
