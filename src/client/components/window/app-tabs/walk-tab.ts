import { atom, getDefaultStore, type createStore } from 'jotai'
import { api } from '../../../lib/bridge-api.ts'
import type { AppTab } from '../../../../shared/kept-tabs.ts'
import * as strip from '../tab-model/strip-model.ts'
import { appTabsAtom } from './app-tabs-atom.ts'
import { getTabRouter } from './strip-routers.ts'

export type Store = ReturnType<typeof createStore>

/** Takes a tab one step on to an address. One that was restored and never shown has no router yet: it walks in the model. */
export function walkTab(store: Store, tab: Pick<AppTab, 'id'>, href: string): void {
  const router = getTabRouter(tab.id)
  if (router) router.history.push(href)
  else store.set(appTabsAtom, (model) => strip.walkTab(model, tab.id, href))
}

/** The tab that came up in place of opening something anew; the strip points it out. */
export const raisedTabAtom = atom<{ id: string } | undefined>(undefined)

/** Brings up this window's tab that shows what an address shows, and answers whether there is one. */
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
