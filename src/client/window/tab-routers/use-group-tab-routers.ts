import { useAtomValue } from 'jotai'
import { useEffect, useMemo } from 'react'
import { appTabsAtom } from '../../common/tabs/app-tabs/app-tabs-atom.ts'
import { composeGroupsAtom } from '../../common/tabs/compose-state.ts'
import { screenMoved } from '../../common/tabs/model/group-model.ts'
import type { WindowTab } from '../../common/tabs/model/window-tab.ts'
import { groupOfHref } from '../../common/tabs/window-tabs/group-on-screen.ts'
import { useWindowTabActions } from '../../common/tabs/window-tabs/use-window-tabs.ts'
import { windowTabsAtom } from '../../common/tabs/window-tabs/window-tabs-atom.ts'
import { backGroupTab, deleteGroupTabRouter, groupTabRouterIds, type TabMoved } from '../../common/tabs/routers/group-routers.ts'

/**
 * Gives the screen tabs of groups routers of their own, and reports where each goes. `onMoved` must never change, because each router keeps
 * the one that it was created with.
 */
function useGroupTabRouters(tabs: readonly WindowTab[], onMoved: TabMoved): void {
  const screens = tabs.filter((tab) => tab.kind === 'screen')
  for (const tab of screens) backGroupTab(tab, onMoved)
  const ids = screens.map(({ id }) => id).join('\n')
  // Wait until the window no longer draws the closed tab.
  useEffect(() => {
    const drawn = new Set(ids.split('\n'))
    for (const id of groupTabRouterIds()) if (!drawn.has(id)) deleteGroupTabRouter(id)
  }, [ids])
}

/** Creates routers only for the groups in this window's strip and small windows. There may be thousands of others. */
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
