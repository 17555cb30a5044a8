import { INBOX_HREF } from '../../../../shared/screen-routes.ts'
import type { CarryEnd, EditedPages, MovingTab, TabDestination } from '../../../../shared/tab-carry.ts'
import { hostGroupOf, siteGroupsOf } from '../../../../shared/tab-groups.ts'
import { neighborAt, type AppTab } from '../../../../shared/kept-tabs.ts'
import { getRouterHistory } from '../../../common/tabs/routers/create-tab-router.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { getTabRouter } from '../../../common/tabs/app-tabs/strip-routers.ts'
import type { Store } from '../../../common/tabs/app-tabs/walk-tab.ts'
import { freshTabId, historyOf, removeTab } from '../../../common/tabs/model/strip-model.ts'
import { groupOfHref } from '../../../common/tabs/window-tabs/group-on-screen.ts'
import { groupsMovedAway } from '../../../common/tabs/moved-groups.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import { pageEditTabsAtom } from '../../../features/browser/page-editor/edited-pages.ts'
import { captureArrivingView } from './arriving-view.ts'

/** What a tab takes along to another window. Undefined if the strip doesn't contain the tab. */
export function tabStanding(store: Store, id: string): MovingTab | undefined {
  const model = store.get(appTabsAtom)
  const { selectedId, tabs } = model
  const index = tabs.findIndex((one) => one.id === id)
  if (index < 0) return undefined
  const router = getTabRouter(id)
  const tab: AppTab = {
    ...tabs[index],
    ...(router && { pathname: router.history.location.href, history: getRouterHistory(router) }),
  }
  const arrivingView = id === selectedId ? captureArrivingView() : undefined
  const group = groupOfHref(tab.pathname)
  const neighbor = neighborAt(model, index)
  const neighborGroup = neighbor && groupOfHref(neighbor.pathname)
  const isShared = tabs.some((other) => other.id !== id && groupOfHref(other.pathname) === group)

  const { hostedIn, pagesOf } = pagesIn(store)
  return {
    tab: { ...tab, ...(arrivingView && { arrivingView }) },
    pages: isShared ? [] : pagesOf(group),
    neighborPages: neighborGroup === group ? [] : pagesOf(neighborGroup),
    hostedPages: hostedIn(id, group),
    editedPages: editedPagesIn(store),
  }
}

function pagesIn(store: Store) {
  const { tabs } = store.get(windowTabsAtom)
  const pagesOf = (wanted: string | undefined) =>
    wanted === undefined ? [] : tabs.filter((one) => one.kind === 'page' && one.group === wanted).map((page) => page.id)
  const hostedIn = (host: string, own: string | undefined) => {
    const hosts = [host, ...tabs.filter((one) => own !== undefined && one.group === own).map((one) => one.id)]
    return hosts.flatMap((each) => pagesOf(hostGroupOf(each)))
  }
  return { hostedIn, pagesOf }
}

/** The pages being edited in the window, by strip tab. */
export function editedPagesIn(store: Store): EditedPages {
  const { hostedIn, pagesOf } = pagesIn(store)
  const edits = store.get(pageEditTabsAtom)
  return Object.fromEntries(
    store.get(appTabsAtom).tabs.map(({ id, pathname }) => {
      const own = groupOfHref(getTabRouter(id)?.history.location.href ?? pathname)
      return [id, [...pagesOf(own), ...hostedIn(id, own)].filter((page) => edits[page])]
    }),
  )
}

/** Removes a tab that has moved to another window with its pages. */
function letTabGo(store: Store, id: string): void {
  const tab = store.get(appTabsAtom).tabs.find((one) => one.id === id)
  if (!tab) return
  // The tab's pages are edited in the other window from now on.
  const gone = new Set(editedPagesIn(store)[id])
  store.set(pageEditTabsAtom, (edits) => Object.fromEntries(Object.entries(edits).filter(([page]) => !gone.has(page))))
  for (const group of siteGroupsOf([tab.pathname, ...historyOf(tab).entries])) groupsMovedAway.add(group)
  store.set(appTabsAtom, (model) => removeTab(model, id, { id: freshTabId(), pathname: INBOX_HREF }))
}

/** Finishes moving a tab in this window. The main process handles windows that close or replace others. */
export function settleTabMove(store: Store, id: string, end: CarryEnd): void {
  if (end === 'losesTab') letTabGo(store, id)
}

/** Moves a tab out of the window, like a drag that ends elsewhere. The only tab of a window is already in a window of its own. */
export async function moveTabOut(store: Store, id: string, to: TabDestination): Promise<void> {
  const moving = tabStanding(store, id)
  const isOnlyTab = store.get(appTabsAtom).tabs.length === 1
  if (!moving || (isOnlyTab && 'kind' in to)) return
  const end = await rpcClient.window.moveTab.call({ isOnlyTab, moving, to }).catch((): CarryEnd => 'none')
  settleTabMove(store, id, end)
}
