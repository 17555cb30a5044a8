import { chatOfHref, folderHref, INBOX_HREF, matchScreen, type Screen } from '../../../../shared/screen-routes.ts'
import { anotherNewChatAtom } from '../another-new-chat.ts'
import { openLinkAddress } from '../model/open-address.ts'
import { placeHrefOf, type Place } from '../../screen-names/places.ts'
import * as strip from '../model/strip-model.ts'
import { appTabsAtom } from './app-tabs-atom.ts'
import { lastChatAtom } from './last-chat.ts'
import { putAwaySitesAtom } from './sites.ts'
import { getTabRouter } from './strip-routers.ts'
import { showTabHere, walkTab, type Store } from './walk-tab.ts'

/** What the strip needs from the main process. */
export type StripServices = {
  /** Opens a window with a tab for each address. */
  openWindow: (hrefs: readonly string[]) => void
  /** Reopens a window that was closed after `after`. Resolves to whether there was one. */
  reopenClosedWindow: (after?: number) => Promise<boolean>
}

type OpenInStrip = {
  /** Addresses to put into the new tab's history, oldest first. */
  behind?: readonly string[]
  /**
   * With "reuseBlank", the current tab is used if it already shows the same kind of screen. Otherwise the window's tab that shows the address
   * is selected, if there is one. If not, a new tab that is current gives way.
   */
  newTab?: boolean | 'reuseBlank'
  select?: boolean
}
type GoToPlace = { behind?: boolean; newTab?: boolean; newWindow?: boolean; root?: boolean; filesStart?: string }

export type AppTabs = ReturnType<typeof createAppTabs>

/** The operations on a window's strip. Each reads the strip when it is called, so it also works after a wait. */
export function createAppTabs(store: Store, { openWindow, reopenClosedWindow }: StripServices) {
  const model = () => store.get(appTabsAtom)
  const change = (next: (before: ReturnType<typeof model>) => ReturnType<typeof model>) => store.set(appTabsAtom, next)
  const tabUp = () => model().tabs.find(({ id }) => id === model().selectedId)
  const freshTab = () => strip.freshTabsModel().tabs[0]
  /** The current address of the selected tab. */
  const hrefUp = () => {
    const tab = tabUp()
    return tab && (getTabRouter(tab.id)?.history.location.href ?? tab.pathname)
  }

  /** Opens a new tab at an address. Does nothing if no tab can show the address. */
  function open(address: string, { behind = [], newTab, select = true }: OpenInStrip = {}): void {
    const up = hrefUp()
    if (newTab === 'reuseBlank' && up !== undefined) {
      const { kind } = matchScreen(up)
      if (kind === matchScreen(address).kind) return navigate(address)
      if (showTabHere(address, { store })) return
      if (kind === 'newTab') return navigate(address)
    }
    const pathname = openLinkAddress(address)
    if (pathname === undefined) return
    const history = behind.length ? { history: { entries: [...behind, pathname], index: behind.length } } : {}
    change((before) => strip.addTab(before, { id: strip.freshTabId(), pathname, ...history, select }))
  }

  /** Opens an address in the selected tab. */
  function navigate(address: string, { replace = false }: { replace?: boolean } = {}): void {
    const href = openLinkAddress(address)
    if (href === undefined) return
    const tab = tabUp()
    if (!tab) return open(href)
    if (hrefUp() === href) return href === INBOX_HREF ? store.set(anotherNewChatAtom, { tabId: tab.id }) : undefined
    const router = getTabRouter(tab.id)
    if (!replace) walkTab(store, tab, href)
    else if (router) router.history.replace(href)
    else {
      const { entries, index } = strip.historyOf(tab)
      change((before) => strip.setTabPathname(before, tab.id, { pathname: href, history: { entries: entries.with(index, href), index } }))
    }
  }

  /**
   * Selects the window's tab that already shows the address. If there is none, opens the address in the selected tab. Only a file or a page
   * keeps its tab, and a new one opens.
   */
  function showOrNavigate(address: string): void {
    const href = openLinkAddress(address)
    if (href === undefined || showTabHere(href, { store })) return
    if (showsFileOrPage(hrefUp())) open(href)
    else navigate(href)
  }

  /** Like `showOrNavigate`, but opens a new tab if there is none. */
  function showOrOpen(address: string): void {
    const href = openLinkAddress(address)
    if (href !== undefined && !showTabHere(href, { store })) open(href)
  }

  function openInNewWindow(...addresses: readonly string[]): void {
    const hrefs = addresses.map(openLinkAddress).filter((href) => href !== undefined)
    if (hrefs.length) openWindow(hrefs)
  }

  /**
   * Returns to where the person was in a place: the last step of this tab in Files, the last page in it, or the last chat, in the tab that
   * shows it. `root` says that they clicked the place that is already open, which leads to the place's start.
   */
  function goToPlace(place: Place, { behind = false, filesStart, newTab, newWindow, root }: GoToPlace = {}): void {
    const home = folderHref('~')
    const lastChat = store.get(lastChatAtom) ?? chatInStrip()
    const returns = !newTab && !newWindow && !root
    const lastStep = (kind: Screen['kind']) => (returns ? stepsUp().findLast((step) => matchScreen(step).kind === kind) : undefined)
    const href = placeHrefOf(
      place,
      root ? { filesStart: home } : { filesStart: lastStep('computer') ?? filesStart ?? home, lastChat, lastPage: lastStep('site') },
    )
    if (newWindow) openInNewWindow(href)
    else if (newTab) open(href, { select: !behind })
    else if (!(returns && chatOfHref(href) !== undefined && showTabHere(href, { store }))) navigate(href)
  }

  /** The selected tab's history up to where it is. */
  function stepsUp(): readonly string[] {
    const up = tabUp()
    if (!up) return []
    const { entries, index } = strip.historyOf(up)
    return entries.slice(0, index + 1)
  }

  /** A chat in the selected tab's history, or else in another tab. */
  function chatInStrip(): string | undefined {
    const { selectedId, tabs } = model()
    const others = tabs.filter(({ id }) => id !== selectedId).map(({ pathname }) => pathname)
    return [...others, ...stepsUp()].map(chatOfHref).findLast((chat) => chat !== undefined)
  }

  /** Reopens whatever was closed last: a window, or a tab of this window. */
  async function reopenLastClosed(): Promise<void> {
    const putAway = store.get(putAwaySitesAtom)
    const closed = model().recentlyClosed.find(({ pathname }) => !strip.isGoneSite(pathname, putAway))
    if (await reopenClosedWindow(closed?.closedAt)) return
    if (!closed) return
    change((before) => {
      const entry = before.recentlyClosed.findIndex(({ id }) => id === closed.id)
      return entry < 0 ? before : strip.reopenClosed(before, { entry, id: strip.freshTabId() })
    })
  }

  return {
    open,
    navigate,
    showOrNavigate,
    showOrOpen,
    openInNewWindow,
    goToPlace,
    reopenLastClosed,
    select: (id: string) => change((before) => strip.selectTab(before, id)),
    close: (id: string) => change((before) => strip.closeTab(before, id, freshTab())),
    closeWhere: (keep: string, closes: (index: number, keptIndex: number) => boolean) =>
      change((before) => strip.closeWhere(before, keep, closes)),
    /** The copy of a site's tab needs an address of its own, because two tabs can't show the same page. */
    duplicate: (id: string, pathname?: string) =>
      change((before) => strip.duplicateTab(before, id, { newId: strip.freshTabId(), ...(pathname === undefined ? {} : { pathname }) })),
    reopen: (entry: number) => change((before) => strip.reopenClosed(before, { entry, id: strip.freshTabId() })),
    /** Reopens the most recently closed tab whose history includes an address, at that address. If there is none, opens a new tab. */
    reopenAt(href: string): void {
      const entry = model().recentlyClosed.findIndex((tab) => strip.historyOf(tab).entries.includes(href) || tab.pathname === href)
      if (entry < 0) open(href)
      else change((before) => strip.reopenClosed(before, { at: href, entry, id: strip.freshTabId() }))
    },
  }
}

function showsFileOrPage(href = ''): boolean {
  const screen = matchScreen(href)
  return screen.kind === 'site' || (screen.kind === 'computer' && screen.file !== undefined)
}
