/*
 * Compares the site groups open in this window's strip with those it held before, whenever the
 * strip's tabs or its closed tabs change. `leavingSites` decides; its answers go to the put-away
 * atom and to `dropGroup`.
 */
import { useAtomValue, useStore } from 'jotai'
import { useEffect, useRef } from 'react'
import { appTabsAtom } from '../../app-tabs/app-tabs-atom.ts'
import { putAwaySitesAtom, siteGroupsInOtherWindows } from '../../app-tabs/sites.ts'
import { siteGroupsOfTabs } from '../../tab-model/strip-model.ts'
import { groupsMovedAway } from '../../tab-strip/carry/move-tab.ts'
import { useWindowTabActions } from '../../use-window-tabs/use-window-tabs.ts'
import { windowTabsAtom } from '../../use-window-tabs/window-tabs-atom.ts'
import { leavingSites } from './leaving-sites.ts'

/** Takes the pages of sites away whose tabs in the strip were closed. */
export function useSitesClosed(): void {
  const store = useStore()
  const { dropGroup } = useWindowTabActions()
  const { recentlyClosed, tabs } = useAtomValue(appTabsAtom)
  // Only grows while the window's component is mounted, since a closed group must still be known
  // as once held here.
  const heldHere = useRef(new Set<string>())
  useEffect(() => {
    const open = siteGroupsOfTabs(tabs)
    for (const group of open) {
      heldHere.current.add(group)
      // A group standing in this strip again no longer counts as moved away.
      groupsMovedAway.delete(group)
    }
    // The window's tabs and put-away pages are read from the store at this moment, without
    // subscribing, so writing the put-away atom below doesn't run the effect again.
    const { leaving, putAway } = leavingSites({
      tabs: store.get(windowTabsAtom).tabs,
      open,
      heldHere: heldHere.current,
      elsewhere: siteGroupsInOtherWindows().union(groupsMovedAway),
      closed: recentlyClosed,
      putAway: store.get(putAwaySitesAtom),
    })
    store.set(putAwaySitesAtom, putAway)
    for (const group of leaving) dropGroup(group)
  }, [dropGroup, recentlyClosed, store, tabs])
}
