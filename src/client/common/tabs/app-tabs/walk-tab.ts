import { atom, getDefaultStore, type createStore } from 'jotai'
import { api } from '../../base/bridge-api.ts'
import type { AppTab } from '../../../../shared/kept-tabs.ts'
import * as strip from '../model/strip-model.ts'
import { appTabsAtom } from './app-tabs-atom.ts'
import { getTabRouter } from './strip-routers.ts'

export type Store = ReturnType<typeof createStore>

/**
 * Takes a tab to an address, as the next step in its history. A restored tab that was never shown has no router yet, so only its entry in
 * the model changes.
 */
export function walkTab(store: Store, tab: Pick<AppTab, 'id'>, href: string): void {
  const router = getTabRouter(tab.id)
  if (router) router.history.push(href)
  else store.set(appTabsAtom, (model) => strip.walkTab(model, tab.id, href))
}

/** The tab that was selected instead of opening the same thing again. The strip highlights it. */
export const raisedTabAtom = atom<{ id: string } | undefined>(undefined)

/** Selects this window's tab that already shows an address. Returns whether there is one. */
export function showTabHere(href: string, { select = true, store = getDefaultStore() }: { select?: boolean; store?: Store } = {}): boolean {
  const model = store.get(appTabsAtom)
  const found = strip.showTabHere(model, href, api?.homeDir)
  if (!found) return false
  if (select && found.tab.id !== model.selectedId) {
    store.set(appTabsAtom, (before) => strip.selectTab(before, found.tab.id))
    store.set(raisedTabAtom, { id: found.tab.id })
  }
  if (found.walks) walkTab(store, found.tab, href)
  return true
}
