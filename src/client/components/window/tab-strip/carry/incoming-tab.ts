import { atom, useAtomValue, useStore } from 'jotai'
import { useEffect } from 'react'
import type { AppTab } from '../../../../../shared/kept-tabs.ts'
import type { CarryView, TakenTab } from '../../../../../shared/tab-carry.ts'
import { rpcClient } from '../../../../rpc/client.ts'
import { appTabsAtom } from '../../app-tabs/app-tabs-atom.ts'
import type { Store } from '../../app-tabs/walk-tab.ts'
import { useWindowCommand } from '../../shell/command-stream.ts'
import { stripIndexAt } from '../standing.ts'
import { editedPagesIn } from './move-tab.ts'

/** What is carried over this window's strip. */
const carryViewAtom = atom<CarryView>({ kind: 'row' })
/** Where the main process was last told that the carried tab would land. */
const tabCarryIndexAtom = atom<number | undefined>(undefined)

/** Tells the main process where the carried tab stands among this window's tabs, once for each place. */
function measureCarryIndex(store: Store, view: CarryView, tabs: readonly AppTab[]): void {
  if (view.kind !== 'incoming') return
  const index = stripIndexAt(view.clientX - view.pointInTab, tabs, view.tab.id)
  if (index === store.get(tabCarryIndexAtom)) return
  store.set(tabCarryIndexAtom, index)
  // Without an answer the tab lands at the strip's end.
  rpcClient.window.placeTabCarry.call({ index }).catch(() => undefined)
}

/** The tab that another window's person holds over this strip, with its place among the strip tabs. */
export function useIncomingTab() {
  const store = useStore()
  const view = useAtomValue(carryViewAtom)
  const index = useAtomValue(tabCarryIndexAtom)
  useWindowCommand('carryTab', (command) => {
    const { view: told } = command
    // The page begins inside the window's frame.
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

/** A tab of another window joins the strip and comes up. */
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
