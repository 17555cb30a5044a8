/*
 * Builds a window out of a fresh jotai store, the strip and group tab models and the openers, with
 * page tabs that have no live page behind them. One store is shared by all of it, so what an
 * opener does can be read back through `strip`, `group` and `isPaneOpen` as plain values. Windows,
 * outside pages and notices are only pushed into arrays for a caller to look at.
 */
import { createStore } from 'jotai'
import { chatHref } from '../../../../shared/screen-routes.ts'
import { EVERY_PART } from '../../../../shared/shown-parts.fixture.ts'
import { createAppTabs } from '../app-tabs/app-tabs.ts'
import { appTabsAtom } from '../app-tabs/app-tabs-atom.ts'
import { addPages, patchPage, sameAddress, selectedTabIn, tabsIn } from '../tab-model/group-model.ts'
import { freshTabsModel } from '../tab-model/strip-model.ts'
import { isHomeTab, newScreenId, type WindowTab } from '../tab-model/window-tab.ts'
import { groupOnScreenAtom } from '../use-window-tabs/group-on-screen.ts'
import { windowTabsAtom } from '../use-window-tabs/window-tabs-atom.ts'
import { createWindowTabs, type WindowTabs } from '../use-window-tabs/window-tabs.ts'
import type { BrowserTabs } from './browser-tabs.ts'
import { paneOpenByGroupAtom, setPaneOpen } from './group-panes.ts'
import { createOpeners, type OpenersServices } from './openers.ts'

export const CHAT = '2026-10-14-plans-x1'
export const OTHER_CHAT = '2026-10-15-trip-x2'

/** A window's page tabs without their pages. */
export function createPageTabs(windowTabs: WindowTabs, groupOnScreen: () => string | undefined): BrowserTabs {
  // `select` is passed on only when `show` is set; otherwise the choice is left to `openPage`.
  const open: BrowserTabs['open'] = (url, { group, replacing, show } = {}) => {
    const id = newScreenId()
    const page = { id, ...(url === undefined ? {} : { url }) }
    windowTabs.openPage({
      page,
      ...(group === undefined ? {} : { group }),
      ...(replacing ? { replacing } : {}),
      ...(show ? { select: true } : {}),
    })
    return id
  }
  const openBehind: BrowserTabs['openBehind'] = (url, group, id = newScreenId()) => {
    windowTabs.apply((state) => addPages(state, [{ id, group, ...(url === undefined ? {} : { url }) }]))
    return id
  }
  return {
    open,
    openBehind,
    openOrFocus(url, options = {}) {
      const group = options.group ?? groupOnScreen() ?? ''
      const same = tabsIn(windowTabs.state(), group).find((tab) => tab.kind === 'page' && sameAddress(tab.url, url))
      // A tab found in a group that is off screen is selected only when `show` asks for it. Its id
      // is answered either way.
      if (same && (options.show || group === groupOnScreen())) windowTabs.select(same.id)
      if (same) return same.id
      // In a group off screen, a home tab that is up gives its place to the new page. In the group
      // on screen nothing is replaced unless the caller says so.
      const up = group === groupOnScreen() ? undefined : selectedTabIn(windowTabs.state(), group)
      return open(url, { ...options, ...(up && isHomeTab(up) ? { replacing: up } : {}) })
    },
    navigate(url) {
      const up = windowTabs.selectedTabIn(groupOnScreen() ?? '')
      if (up) windowTabs.apply((state) => patchPage(state, up.id, { url }))
    },
    openForAnotherWindow: openBehind,
    // Tells only whether the id is a page tab's. Nothing is loaded, since there is no page here to
    // bring back.
    restore: (id) => windowTabs.state().tabs.some((tab) => tab.id === id && tab.kind === 'page'),
    takeKeyboardOnArrival() {},
  }
}

/** A window that stands at an address, with these tabs in its groups; the last of each is up. */
export function standAt(href = chatHref(CHAT), tabs: readonly WindowTab[] = [], services: Partial<OpenersServices> = {}) {
  // A subscribed atom stays mounted in a jotai store, so the two empty listeners below keep both
  // tab atoms live though no component reads them.
  const store = createStore()
  store.sub(appTabsAtom, () => {})
  store.sub(windowTabsAtom, () => {})
  store.set(appTabsAtom, freshTabsModel(href, 'first'))
  // A later entry overwrites an earlier one with the same key: for tabs `a` and `b` of one group,
  // in that order, `b` ends up active.
  const activeByGroup = Object.fromEntries(tabs.map(({ group, id }) => [group, id]))
  store.set(windowTabsAtom, () => ({ tabs: Array.from(tabs), activeByGroup }))
  setPaneOpen(CHAT, false, store)

  const windows: string[] = []
  const outside: string[] = []
  const told: string[] = []
  // Read from the store at each call, so it follows the window as the openers move it.
  const groupOnScreen = () => store.get(groupOnScreenAtom)
  const appTabs = createAppTabs(store, {
    openWindow: (hrefs) => void windows.push(...hrefs),
    reopenClosedWindow: async () => false,
  })
  const windowTabs = createWindowTabs({ store, tabs: windowTabsAtom, groupOnScreen: groupOnScreenAtom, routerOf: () => undefined })
  const browser = createPageTabs(windowTabs, groupOnScreen)
  // `services` is spread last, so a caller can swap any of these. The `browser` and `windowTabs`
  // given back are still the ones made here.
  const openers = createOpeners({
    appTabs,
    windowTabs,
    browser,
    groupOnScreen,
    setPaneOpen: (group, isOpen) => setPaneOpen(group, isOpen, store),
    shows: EVERY_PART,
    outside: { openPage: (url) => void outside.push(url) },
    // “gone” anywhere in a path stands for a missing file: `/a/gone.txt` gives null, `/a/b.txt`
    // comes back unchanged.
    hostPathOf: async (path) => (path.includes('gone') ? null : path),
    hasChat: () => true,
    openNamed: () => false,
    // One notice adds two entries, the title and then the description.
    tell: (title, description) => void told.push(title, description),
    ...services,
  })
  const nameOf = (tab: WindowTab) => (tab.kind === 'page' ? (tab.url ?? 'blank') : tab.href)
  return {
    appTabs,
    browser,
    openers,
    outside,
    shows: EVERY_PART,
    told,
    windowTabs,
    windows,
    groupOnScreen,
    /** The strip's addresses, the one up marked. */
    strip: () => {
      const { selectedId, tabs: all } = store.get(appTabsAtom)
      // The id part is written as `ID` so that expectations don't depend on it: a selected
      // `/x/tab_9f` reads `/x/ID *`.
      return all.map(({ id, pathname }) => `${pathname}${id === selectedId ? ' *' : ''}`.replace(/tab_\w+/, 'ID'))
    },
    group: (group = CHAT) => {
      const up = windowTabs.selectedTabIn(group)
      return tabsIn(windowTabs.state(), group).map((tab) => `${nameOf(tab)}${tab === up ? ' *' : ''}`)
    },
    isPaneOpen: (group = CHAT) => store.get(paneOpenByGroupAtom)[group] ?? false,
  }
}
