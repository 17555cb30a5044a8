import { useEffect, useRef } from 'react'
import type { WindowTab } from '../tab-model/window-tab.ts'
import { backGroupTab, deleteGroupTabRouter, groupTabRouterIds, type TabMoved } from './group-routers.ts'

/** Backs the screen tabs of the groups that are drawn with routers of their own, and tells where each of them goes. */
export function useGroupTabRouters(tabs: readonly WindowTab[], onMoved: TabMoved): void {
  const latest = useRef(onMoved)
  const screens = tabs.filter((tab) => tab.kind === 'screen')
  for (const tab of screens) backGroupTab(tab, (id, moved) => latest.current(id, moved))
  useEffect(() => {
    latest.current = onMoved
  })
  const ids = screens.map(({ id }) => id).join('\n')
  // After the change that closed a tab is on screen.
  useEffect(() => {
    const drawn = new Set(ids.split('\n'))
    for (const id of groupTabRouterIds()) if (!drawn.has(id)) deleteGroupTabRouter(id)
  }, [ids])
}
