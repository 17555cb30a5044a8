import { atom, useAtomValue, useStore } from 'jotai'
import { useEffect } from 'react'
import type { AppTab } from '../../../../shared/kept-tabs.ts'
import type { CarryView, TakenTab } from '../../../../shared/tab-carry.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import type { Store } from '../../../common/tabs/app-tabs/walk-tab.ts'
import { useWindowCommand } from '../../../common/base/rpc/command-stream.ts'
import { stripIndexAt } from '../standing.ts'
import { editedPagesIn } from './move-tab.ts'

/** What is being carried over this window's strip. */
const carryViewAtom = atom<CarryView>({ kind: 'row' })
/** The last position that the main process was told. */
const tabCarryIndexAtom = atom<number | undefined>(undefined)

/** Tells the main process at which index a carried tab would land in this window, whenever that changes. */
function measureCarryIndex(store: Store, view: CarryView, tabs: readonly AppTab[]): void {
  if (view.kind !== 'incoming') return
  const index = stripIndexAt(view.clientX - view.pointInTab, tabs, view.tab.id)
  if (index === store.get(tabCarryIndexAtom)) return
  store.set(tabCarryIndexAtom, index)
  // If this fails, the tab lands at the end of the strip.
  rpcClient.window.placeTabCarry.call({ index }).catch(() => undefined)
}

/** A tab from another window that is being held over this strip, and its index here. */
export function useIncomingTab() {
  const store = useStore()
  const view = useAtomValue(carryViewAtom)
  const index = useAtomValue(tabCarryIndexAtom)
  useWindowCommand('carryTab', (command) => {
    const { view: told } = command
    // Subtract the window's frame, which is outside the page.
    store.set(carryViewAtom, told.kind === 'row' ? told : { ...told, clientX: told.clientX - (outerWidth - innerWidth) / 2 })
    if (told.kind === 'row') store.set(tabCarryIndexAtom, undefined)
  })
  useWindowCommand('takeTab', (taken) => {
    takeTab(store, taken)
    return true
  })
  useWindowCommand('tellEdits', () => editedPagesIn(store))
  useEffect(() => measureCarryIndex(store, view, store.get(appTabsAtom).tabs), [index, store, view])
  return view.kind === 'incoming' && index !== undefined ? { ...view, index } : undefined
}

/** Adds a tab from another window to the strip, and selects it. */
function takeTab(store: Store, { closed, index, tab }: TakenTab): void {
  store.set(appTabsAtom, (model) => {
    const others = model.tabs.filter(({ id }) => id !== tab.id)
    return {
      tabs: others.toSpliced(index ?? others.length, 0, tab),
      selectedId: tab.id,
      recentlyClosed: [...model.recentlyClosed, ...closed],
    }
  })
  store.set(carryViewAtom, { kind: 'row' })
  store.set(tabCarryIndexAtom, undefined)
}
