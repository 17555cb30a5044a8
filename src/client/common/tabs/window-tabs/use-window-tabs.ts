import { useAtomValue, useStore } from 'jotai'
import { useMemo } from 'react'
import { api } from '../../base/bridge-api.ts'
import { selectedTabIn, tabsIn } from '../model/group-model.ts'
import { getGroupTabRouter } from '../routers/group-routers.ts'
import { groupOnScreenAtom } from './group-on-screen.ts'
import { windowTabsAtom } from './window-tabs-atom.ts'
import { createWindowTabs, type WindowTabs } from './window-tabs.ts'

/** The actions on group tabs. The object never changes while the window is open. */
export function useWindowTabActions(): WindowTabs {
  const store = useStore()
  return useMemo(
    () =>
      createWindowTabs({
        store,
        tabs: windowTabsAtom,
        groupOnScreen: groupOnScreenAtom,
        routerOf: getGroupTabRouter,
        ...(api ? { homeDir: api.homeDir } : {}),
      }),
    [store],
  )
}

/** The group tabs with their actions. `tabs` and `active` are those of the group on screen. */
export function useWindowTabs() {
  const actions = useWindowTabActions()
  const state = useAtomValue(windowTabsAtom)
  const groupOnScreen = useAtomValue(groupOnScreenAtom)
  return useMemo(
    () => ({
      ...actions,
      allTabs: state.tabs,
      groupOnScreen,
      tabs: groupOnScreen === undefined ? [] : tabsIn(state, groupOnScreen),
      active: groupOnScreen === undefined ? undefined : selectedTabIn(state, groupOnScreen),
    }),
    [actions, groupOnScreen, state],
  )
}
