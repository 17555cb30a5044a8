import type { Atom } from 'jotai'
import { asksMoreThan } from '../../../../shared/tab-identity.ts'
import type { KeptAtom } from '../../base/kept-state.ts'
import type { AppRouter } from '../routers/create-router.ts'
import type { Store } from '../app-tabs/walk-tab.ts'
import * as groups from '../model/group-model.ts'
import type { WindowTabs as State } from '../model/group-model.ts'
import { openLinkAddress } from '../model/open-address.ts'
import { newScreenId, type PageVisit, type WindowTab } from '../model/window-tab.ts'

type ScreenOptions = { group?: string; isOpened?: boolean; select?: boolean }
/** `behind` leaves the group's selected tab on screen. */
type FocusOptions = ScreenOptions & { behind?: boolean }
type PageOptions = { group?: string; page: Omit<PageVisit, 'kind'>; replacing?: WindowTab; select?: boolean }

type WindowTabsServices = {
  store: Store
  tabs: KeptAtom<State>
  groupOnScreen: Atom<string | undefined>
  /** The router of a screen tab, or undefined if the tab isn't drawn. */
  routerOf: (id: string) => AppRouter | undefined
  homeDir?: string
}
export type WindowTabs = ReturnType<typeof createWindowTabs>

/** The operations on the tabs of chats, drafts and sites. Each makes a single change to the current state. */
export function createWindowTabs({ store, tabs, groupOnScreen, routerOf, homeDir }: WindowTabsServices) {
  const onScreen = () => store.get(groupOnScreen)
  const state = () => store.get(tabs)
  const tabOf = (id: string) => state().tabs.find((tab) => tab.id === id)
  const apply = (change: (before: State, onScreen: string | undefined) => State) => store.set(tabs, (before) => change(before, onScreen()))
  /** Returns an operation's result from the same update that makes the change. */
  const answer = <Value extends { state: State }>(change: (before: State, onScreen: string | undefined) => Value): Value => {
    let answered: Value | undefined
    apply((before, group) => (answered = change(before, group)).state)
    return answered!
  }

  /** Takes a screen tab to an address, as the next step in its history. */
  function visitHref(id: string, href: string): void {
    const router = routerOf(id)
    if (router) router.history.push(href)
    else apply((before) => groups.visitScreen(before, id, href))
  }

  /** Takes the selected tab of the group on screen to an address. */
  function navigate(address: string): void {
    const [href, group] = [openLinkAddress(address), onScreen()]
    if (href === undefined || group === undefined) return
    const up = groups.selectedTabIn(state(), group)
    if (up?.kind === 'screen') visitHref(up.id, href)
    else apply((before) => groups.navigateScreen(before, { group, href, id: newScreenId() }))
  }

  /** Finds the group's tab that shows what an address shows, or opens one. Returns its id. */
  function openOrFocusScreen(
    address: string,
    { behind = false, group = onScreen(), isOpened = false, select = false }: FocusOptions = {},
  ): string | undefined {
    const href = openLinkAddress(address)
    if (href === undefined || group === undefined) return undefined
    const { id } = answer((before, shown) => {
      const isWaiting = group !== shown
      return groups.openOrFocusScreen(before, {
        group,
        href,
        id: newScreenId(),
        isOpened,
        isWaiting,
        select: !behind && (select || !isWaiting),
        ...(homeDir === undefined ? {} : { homeDir }),
      })
    })
    const tab = tabOf(id)
    // The address may ask for more, such as a selected file. The tab with the folder then goes to that address.
    if (tab?.kind === 'screen' && asksMoreThan(href, tab.href)) visitHref(id, href)
    return id
  }

  /** Opens a new screen tab, even if the group already shows the same. */
  function openScreen(address: string, { group = onScreen(), isOpened = false, select = false }: ScreenOptions = {}): string | undefined {
    const href = openLinkAddress(address)
    if (href === undefined || group === undefined) return undefined
    const id = newScreenId()
    apply((before, shown) => groups.addScreen(before, { group, href, id, isOpened, select: select || group === shown }))
    return id
  }

  function openPage({ group, page, replacing, select = false }: PageOptions): void {
    apply((before, shown) => {
      const target = group ?? shown
      return groups.openPage(before, {
        ...(target === undefined ? {} : { group: target }),
        ...(replacing ? { replacing } : {}),
        homeId: newScreenId(),
        page,
        select: select || group === undefined || group === shown,
      })
    })
  }

  /** Goes back or forward in a screen tab's own history. Returns its new address, or undefined if there was no step. */
  function stepTab(id: string, direction: 1 | -1): string | undefined {
    const router = routerOf(id)
    if (!router) return answer((before): { state: State; href?: string } => groups.stepTrail(before, id, direction)).href
    const next = router.history.location.state.__TSR_index + direction
    if (next < 0 || next >= router.history.length) return undefined
    router.history.go(direction)
    return router.history.location.href
  }

  return {
    state,
    apply,
    navigate,
    openOrFocusScreen,
    openScreen,
    openPage,
    visitHref,
    stepTab,
    /** Goes back or forward among what a tab showed before or after. */
    stepVisitOf: (id: string, direction: 1 | -1) =>
      apply((before) => {
        const tab = before.tabs.find((one) => one.id === id)
        const next = tab && groups.stepTabVisit(tab, direction)
        return next ? groups.replaceTab(before, id, next) : before
      }),
    selectedTabIn: (group: string) => groups.selectedTabIn(state(), group),
    select: (id: string) => apply((before) => groups.selectTab(before, id)),
    close: (id: string) => apply((before) => groups.closeTab(before, id, newScreenId())),
    reorder: (group: string, keys: readonly string[]) => apply((before) => groups.reorderGroup(before, group, keys)),
    dropGroup: (group: string) => apply((before) => groups.dropGroup(before, group)),
    restoreGroup: (group: string, back: readonly WindowTab[], active?: string) =>
      apply((before) => groups.restoreGroup(before, group, back, active)),
    adoptGroup: (handed: { from: string; to: string }) => apply((before) => groups.adoptGroup(before, handed)),
  }
}
