import { createStore } from 'jotai'
import { chatHref } from '../../../../shared/screen-routes.ts'
import { createAppTabs } from '../app-tabs/app-tabs.ts'
import { appTabsAtom } from '../app-tabs/app-tabs-atom.ts'
import { createBrowserTabs } from '../../../features/browser/tabs/create-browser-tabs.ts'
import { tabsIn } from '../model/group-model.ts'
import { freshTabsModel } from '../model/strip-model.ts'
import type { WindowTab } from '../model/window-tab.ts'
import { groupOnScreenAtom } from '../window-tabs/group-on-screen.ts'
import { windowTabsAtom } from '../window-tabs/window-tabs-atom.ts'
import { createWindowTabs } from '../window-tabs/window-tabs.ts'
import { paneOpenByGroupAtom, setPaneOpen } from './group-panes.ts'
import { createOpeners, type OpenersServices } from './openers.ts'

export const CHAT = '2026-10-14-plans-x1'
export const OTHER_CHAT = '2026-10-15-trip-x2'

/** A window at this address, with these tabs in its groups. The last tab of each group is selected. */
export function standAt(href = chatHref(CHAT), tabs: readonly WindowTab[] = [], services: Partial<OpenersServices> = {}) {
  const store = createStore()
  store.sub(appTabsAtom, () => {})
  store.sub(windowTabsAtom, () => {})
  store.set(appTabsAtom, freshTabsModel(href, 'first'))
  const activeByGroup = Object.fromEntries(tabs.map(({ group, id }) => [group, id]))
  store.set(windowTabsAtom, () => ({ tabs: Array.from(tabs), activeByGroup }))
  setPaneOpen(CHAT, false, store)

  const windows: string[] = []
  /** Requests to the main process for the tabs' pages. */
  const pages: { targetId: string; url?: string; restoreUrl?: string }[] = []
  const told: string[] = []
  const groupOnScreen = () => store.get(groupOnScreenAtom)
  const appTabs = createAppTabs(store, {
    openWindow: (hrefs) => void windows.push(...hrefs),
    reopenClosedWindow: async () => false,
  })
  const windowTabs = createWindowTabs({ store, tabs: windowTabsAtom, groupOnScreen: groupOnScreenAtom, routerOf: () => undefined })
  const browser = createBrowserTabs({
    windowTabs,
    groupOnScreen,
    openPage: async (page) => void pages.push(page),
    getGuest: () => undefined,
    takeKeyboardOnArrival() {},
    hasFocus: () => true,
  })
  const openers = createOpeners({
    appTabs,
    windowTabs,
    browser: { now: () => browser, whenThere: (run) => run() },
    groupOnScreen,
    setPaneOpen: (group, isOpen) => setPaneOpen(group, isOpen, store),
    isDeveloperMode: () => true,
    hostPathOf: async (path) => (path.includes('gone') ? null : path),
    hasChat: () => true,
    openNamed: () => false,
    tell: (title, description) => void told.push(title, description),
    ...services,
  })
  const nameOf = (tab: WindowTab) => (tab.kind === 'page' ? (tab.url ?? 'blank') : tab.href)
  return {
    appTabs,
    browser,
    openers,
    pages,
    told,
    windowTabs,
    windows,
    groupOnScreen,
    /** The strip's addresses, with a mark at the selected one. */
    strip: () => {
      const { selectedId, tabs: all } = store.get(appTabsAtom)
      return all.map(({ id, pathname }) => `${pathname}${id === selectedId ? ' *' : ''}`.replace(/tab_\w+/, 'ID'))
    },
    group: (group = CHAT) => {
      const up = windowTabs.selectedTabIn(group)
      return tabsIn(windowTabs.state(), group).map((tab) => `${nameOf(tab)}${tab === up ? ' *' : ''}`)
    },
    isPaneOpen: (group = CHAT) => store.get(paneOpenByGroupAtom)[group] ?? false,
  }
}
