import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import type { TabHistory } from '../../../../shared/kept-tabs.ts'
import { fileHref, matchScreen, sameHref } from '../../../../shared/screen-routes.ts'
import { chatOfGroup, draftOfGroup, hostGroupOf, ownerOfHostGroup } from '../../../../shared/tab-groups.ts'
import { tabIdentityOf } from '../../../../shared/tab-identity.ts'
import { pushed, replaced, sameHistory } from './tab-history.ts'
import {
  filePathOf,
  historyOf,
  isHomeTab,
  stripKeyOf,
  newScreenId,
  newTabVisit,
  visitOf,
  type PageTab,
  type PageVisit,
  type ScreenTab,
  type Visit,
  type WindowTab,
} from './window-tab.ts'

/**
 * The tabs beside chats, drafts and sites, as a value. Groups belong to their owner, not to a window. Each operation returns the next
 * state, or the same object if nothing changes.
 */
export type WindowTabs = {
  /** In the order in which the strips show them. */
  tabs: WindowTab[]
  /** The id of each group's selected tab. */
  activeByGroup: Record<string, string>
}

export const NO_WINDOW_TABS: WindowTabs = { tabs: [], activeByGroup: {} }

export const tabsIn = (state: WindowTabs, group: string) => state.tabs.filter((tab) => tab.group === group)

export function selectedTabIn(state: WindowTabs, group: string): WindowTab | undefined {
  const id = state.activeByGroup[group]
  return id === undefined ? undefined : state.tabs.find((tab) => tab.id === id && tab.group === group)
}

/** The group that a page belongs to. For a page drawn inside a tab, that tab's group. */
export function groupOfAskingPage(targetId: string, tabs: readonly WindowTab[]): string | undefined {
  const group = tabs.find(({ id }) => id === targetId)?.group
  const host = group === undefined ? undefined : ownerOfHostGroup(group)
  return host === undefined ? group : tabs.find(({ id }) => id === host)?.group
}

export function selectTab(state: WindowTabs, id: string): WindowTabs {
  const group = state.tabs.find((tab) => tab.id === id)?.group
  return group === undefined ? state : pointAt(state, group, id)
}

function pointAt(state: WindowTabs, group: string, id: string | undefined): WindowTabs {
  if (state.activeByGroup[group] === id) return state
  const { [group]: _, ...others } = state.activeByGroup
  return { ...state, activeByGroup: id === undefined ? others : { ...others, [group]: id } }
}

export function mapTab(state: WindowTabs, id: string, change: (tab: WindowTab) => WindowTab): WindowTabs {
  const index = state.tabs.findIndex((tab) => tab.id === id)
  const next = index < 0 ? undefined : change(state.tabs[index])
  return !next || next === state.tabs[index] ? state : { ...state, tabs: state.tabs.with(index, next) }
}

// Screens

type NewScreen = { group: string; href: string; id: string; isOpened?: boolean; select?: boolean }

/** Adds a screen tab at the end of a group. */
export function addScreen(state: WindowTabs, { group, href, id, isOpened, select }: NewScreen): WindowTabs {
  const tab: ScreenTab = { id, kind: 'screen', href, group, ...(isOpened ? { isOpened } : {}) }
  const next = { ...state, tabs: [...state.tabs, tab] }
  return select ? pointAt(next, group, id) : next
}

/**
 * The tab of a group that shows what an address shows, preferably the selected one. A page that shows a file counts as a tab for that file.
 */
export function tabShowingIn(state: WindowTabs, group: string, href: string, homeDir?: string): WindowTab | undefined {
  const identity = tabIdentityOf(href, homeDir)
  const shows = (tab: WindowTab) => {
    if (tab.kind === 'page') return identity !== undefined && identityOfPageFile(tab.url) === identity
    return sameHref(tab.href, href) || (identity !== undefined && tabIdentityOf(tab.href, homeDir) === identity)
  }
  const up = selectedTabIn(state, group)
  return up && shows(up) ? up : tabsIn(state, group).find(shows)
}

/**
 * Selects the tab that shows an address, or opens one. `isWaiting` says that the group isn't on screen. If its selected tab is a new one,
 * that tab is used.
 */
export function openOrFocusScreen(
  state: WindowTabs,
  { isWaiting, homeDir, ...screen }: NewScreen & { isWaiting: boolean; homeDir?: string },
): { state: WindowTabs; id: string } {
  const { group, href, isOpened = false, select } = screen
  const raised = (next: WindowTabs, id: string) => ({ state: select ? pointAt(next, group, id) : next, id })
  const showing = tabShowingIn(state, group, href, homeDir)
  if (showing) return raised(state, showing.id)
  const up = isWaiting ? selectedTabIn(state, group) : undefined
  if (!up || !isHomeTab(up)) return { state: addScreen(state, screen), id: screen.id }
  const { history: _history, future: _future, ...tab } = up
  return raised(
    mapTab(state, up.id, () => ({ ...tab, href, isOpened })),
    up.id,
  )
}

/** Takes a group's selected tab to an address. If it showed a page, Back returns there. An empty group gets a tab. */
export function navigateScreen(state: WindowTabs, { group, href, id }: { group: string; href: string; id: string }): WindowTabs {
  const up = selectedTabIn(state, group)
  if (!up) return addScreen(state, { group, href, id, select: true })
  return up.kind === 'screen' ? visitScreen(state, up.id, href) : replaceTab(state, up.id, visitInTab(up, { id, kind: 'screen', href }))
}

/** Takes a screen tab to an address, as the next step in its history. */
export function visitScreen(state: WindowTabs, id: string, href: string): WindowTabs {
  return mapScreen(state, id, (tab) => (sameHref(tab.href, href) ? tab : { ...tab, href, history: pushed(historyOf(tab), href) }))
}

/** Records where a tab's router went. Routers may report the same thing repeatedly, which must not change the state. */
export function screenMoved(state: WindowTabs, id: string, { history, href }: { history: TabHistory; href: string }): WindowTabs {
  return mapScreen(state, id, (tab) => (tab.href === href && sameHistory(historyOf(tab), history) ? tab : { ...tab, href, history }))
}

/** Takes a file tab to another file. Set `replace` if the page's own history already has this step. */
export function fileTabWalked(state: WindowTabs, id: string, { href, replace }: { href: string; replace: boolean }): WindowTabs {
  return mapScreen(state, id, (tab) => ({ ...tab, href, history: (replace ? replaced : pushed)(historyOf(tab), href) }))
}

/** Goes back or forward in a screen tab without a router. Also returns the tab's new address. */
export function stepTrail(state: WindowTabs, id: string, direction: 1 | -1): { state: WindowTabs; href?: string } {
  const tab = state.tabs.find((one) => one.id === id)
  if (tab?.kind !== 'screen') return { state }
  const { entries, index } = historyOf(tab)
  const href = entries[index + direction]
  if (href === undefined) return { state }
  return { state: mapTab(state, id, () => ({ ...tab, href, history: { entries, index: index + direction } })), href }
}

// Visits: what a tab showed before it became what it is now

/**
 * The tab after a step back or forward among its visits, or undefined if there is none. Before the first page of a tab comes the group's
 * new tab.
 */
export function stepTabVisit(tab: WindowTab, direction: 1 | -1, newTabId = newScreenId()): WindowTab | undefined {
  const { past = [], future = [] } = tab
  const isBack = direction === -1
  const home = isBack && tab.kind === 'page' && !past.length ? [newTabVisit(tab.group, newTabId)] : []
  const from = isBack ? [...past, ...home] : future
  const visit = from.at(-1)
  if (!visit) return undefined
  const rest = from.slice(0, -1)
  const onto = [...(isBack ? future : past), visitOf(tab)]
  return { ...standingOf(tab), ...visit, past: isBack ? rest : onto, future: isBack ? onto : rest }
}

/**
 * What Back leads to after a new visit. An address that only passed a file on to the browser is skipped, because it would pass the file on
 * again at once.
 */
function leftBehind(tab: WindowTab, arriving: Visit): Visit | undefined {
  if (tab.kind === 'page') return visitOf(tab)
  const { entries, index } = historyOf(tab)
  const last = handsOff(tab.href, arriving) ? index - 1 : index
  if (last < 0) return undefined
  return {
    id: tab.id,
    kind: 'screen',
    href: last === index ? tab.href : entries[last],
    history: { entries: entries.slice(0, last + 1), index: last },
  }
}

/** A tab after a new visit has replaced what it showed, with the old content in its history. */
export function visitInTab(tab: WindowTab, arriving: Visit): WindowTab {
  const behind = leftBehind(tab, arriving)
  return { ...standingOf(tab), ...arriving, past: [...(tab.past ?? []), ...(behind ? [behind] : [])] }
}

export function replaceTab(state: WindowTabs, id: string, next: WindowTab): WindowTabs {
  const index = state.tabs.findIndex((tab) => tab.id === id)
  if (index < 0) return state
  const old = state.tabs[index]
  const group = next.group ?? old.group
  const placed = { ...state, tabs: state.tabs.with(index, group === undefined ? next : { ...next, group }) }
  const wasUp = old.group !== undefined && state.activeByGroup[old.group] === id
  return wasUp && group !== undefined ? pointAt(placed, group, next.id) : placed
}

// Closing and moving

/**
 * Closes a tab, and the page drawn inside it. `homeId` is the id for a draft's new tab, because a draft's group always has at least one
 * tab.
 */
export const closeTab = (state: WindowTabs, id: string, homeId: string): WindowTabs =>
  takeTab(dropGroup(state, hostGroupOf(id)), id, homeId)

function takeTab(state: WindowTabs, id: string, homeId: string): WindowTabs {
  const tab = state.tabs.find((one) => one.id === id)
  if (!tab) return state
  const without = { ...state, tabs: state.tabs.filter((one) => one !== tab) }
  const { group } = tab
  if (group === undefined) return without
  const rest = tabsIn(without, group)
  if (!rest.length && draftOfGroup(group) !== undefined) return replaceTab(state, id, { ...newTabVisit(group, homeId), group })
  if (state.activeByGroup[group] !== id) return without
  const before = tabsIn(state, group).indexOf(tab) - 1
  return pointAt(without, group, rest[Math.max(before, 0)]?.id)
}

/**
 * Reopens a page where its tab was before it closed. Returns undefined if the whole group is gone. If the tab has moved on from the page,
 * the page gets a tab of its own. A page that was drawn inside a tab reopens that tab, at the page's file.
 */
export function reopenPage(state: WindowTabs, before: readonly WindowTab[], id: string): WindowTabs | undefined {
  const index = before.findIndex((tab) => pageIn(tab, id))
  const { group } = before[index] ?? {}
  if (group === undefined) return undefined
  const owner = ownerOfHostGroup(group)
  if (owner !== undefined) return reopenOwner(state, before, { owner, page: before[index] })
  if (!isGroupThere(state, group)) return undefined
  // Another page of the same tab may have been reopened, with this one in its history.
  const tabs = state.tabs.map((tab) => (pageIn(tab, id) ? withoutVisit(tab, id) : tab))
  return pointAt({ ...state, tabs: tabs.toSpliced(index, 0, onPage(before[index], id)) }, group, id)
}

function reopenOwner(
  state: WindowTabs,
  before: readonly WindowTab[],
  { owner, page }: { owner: string; page: WindowTab },
): WindowTabs | undefined {
  const index = before.findIndex((tab) => tab.id === owner)
  const tab = before[index]
  if (tab?.group === undefined || !isGroupThere(state, tab.group) || state.tabs.some(({ id }) => id === owner)) return undefined
  const tabs = [...state.tabs.toSpliced(index, 0, tab), page]
  const reopened = pointAt(pointAt({ ...state, tabs }, tab.group, owner), hostGroupOf(owner), page.id)
  const path = filePathOf(page)
  return path === undefined || tabShowingIn(reopened, tab.group, fileHref(path)) === tab
    ? reopened
    : visitScreen(reopened, owner, fileHref(path))
}

const isGroupThere = (state: WindowTabs, group: string) => chatOfGroup(group) !== undefined || tabsIn(state, group).length > 0

/** Finds a page in a tab, including its back and forward history. */
const pageIn = (tab: WindowTab, id: string): Visit | undefined =>
  [tab, ...(tab.past ?? []), ...(tab.future ?? [])].find((visit) => visit.kind === 'page' && visit.id === id)

/** The tab itself if it shows the page, otherwise a new tab with only that page. */
export function onPage(tab: WindowTab, id: string): WindowTab {
  const page = tab.id === id ? undefined : pageIn(tab, id)
  return page ? { ...page, ...(tab.group === undefined ? {} : { group: tab.group }) } : tab
}

function withoutVisit(tab: WindowTab, id: string): WindowTab {
  const others = (visits: Visit[] | undefined) => visits?.filter((visit) => visit.id !== id)
  return { ...tab, past: others(tab.past), future: others(tab.future) }
}

/** Removes a page whose first load turned out to be a download, like browsers do. */
export function pageBecameDownload(state: WindowTabs, id: string, homeId: string): WindowTabs {
  const tab = state.tabs.find((one) => one.id === id)
  if (tab?.kind !== 'page') return state
  const behind = tab.past?.at(-1)
  if (behind) return replaceTab(state, id, { ...standingOf(tab), ...behind, past: tab.past?.slice(0, -1), future: tab.future })
  const isAlone = tab.group === undefined || tabsIn(state, tab.group).length === 1
  return isAlone ? state : closeTab(state, id, homeId)
}

/** Moves all tabs of a group to another one: from a draft to its chat, or back if the chat couldn't start. */
export function adoptGroup(state: WindowTabs, { from, to }: { from: string; to: string }): WindowTabs {
  const moved = tabsIn(state, from).map((tab) => ({ ...tab, group: to }))
  if (from === to || (!moved.length && state.activeByGroup[from] === undefined)) return state
  const up = selectedTabIn(state, from)?.id ?? selectedTabIn(state, to)?.id ?? moved[0]?.id
  const next = { ...state, tabs: [...state.tabs.filter((tab) => tab.group !== from), ...moved] }
  return pointAt(pointAt(next, from, undefined), to, up)
}

/** Reorders a group's tabs by their strip keys. Does nothing unless `keys` names each tab exactly once. */
export function reorderGroup(state: WindowTabs, group: string, keys: readonly string[]): WindowTabs {
  const tabs = tabsIn(state, group)
  const byKey = new Map(tabs.map((tab) => [stripKeyOf(tab), tab]))
  const ordered = keys.flatMap((key) => byKey.get(key) ?? [])
  if (keys.length !== tabs.length || new Set(ordered).size !== tabs.length || tabs.every((tab, index) => tab === ordered[index]))
    return state
  const places = ordered.values()
  return { ...state, tabs: state.tabs.map((tab) => (tab.group === group ? places.next().value! : tab)) }
}

export function moveToGroup(state: WindowTabs, id: string, group: string): WindowTabs {
  const tab = state.tabs.find((one) => one.id === id)
  if (!tab || tab.group === group) return state
  const left = takeTab(state, id, newScreenId())
  return { ...left, tabs: [...left.tabs.filter((one) => one.id !== id), { ...tab, group }] }
}

export function dropGroup(state: WindowTabs, group: string): WindowTabs {
  const next = tabsIn(state, group).length ? { ...state, tabs: state.tabs.filter((tab) => tab.group !== group) } : state
  return pointAt(next, group, undefined)
}

/** Restores the tabs that a group had, and selects the given one. Tabs that already exist stay as they are. */
export function restoreGroup(state: WindowTabs, group: string, tabs: readonly WindowTab[], active?: string): WindowTabs {
  const known = new Set(state.tabs.map(({ id }) => id))
  const back = tabs.filter(({ id }) => !known.has(id)).map((tab) => ({ ...tab, group }))
  const next = back.length ? { ...state, tabs: [...state.tabs, ...back] } : state
  if (selectedTabIn(next, group)) return next
  const restored = tabsIn(next, group)
  return pointAt(next, group, (restored.find(({ id }) => id === active) ?? restored[0])?.id)
}

// Pages

type NewPage = Omit<PageVisit, 'kind'>

/** Opens a page in place of a tab, or in a new tab. In a new one, Back leads to the group's new tab, which gets the id `homeId`. */
export function openPage(
  state: WindowTabs,
  { group, homeId, page, replacing, select }: { group?: string; homeId: string; page: NewPage; replacing?: WindowTab; select: boolean },
): WindowTabs {
  const visit: PageVisit = { ...page, kind: 'page' }
  if (replacing) {
    const current = state.tabs.find(({ id }) => id === replacing.id)
    const arrived = visitInTab(current ?? replacing, visit)
    const next = current ? replaceTab(state, current.id, arrived) : { ...state, tabs: [...state.tabs, arrived] }
    return arrived.group === undefined ? next : pointAt(next, arrived.group, arrived.id)
  }
  const tab: PageTab = { ...visit, ...(group === undefined ? {} : { group }), past: [newTabVisit(group, homeId)] }
  const next = { ...state, tabs: [...state.tabs, tab] }
  return select && group !== undefined ? pointAt(next, group, tab.id) : next
}

/** Adds pages to their groups without selecting them. */
export function addPages(state: WindowTabs, pages: readonly (NewPage & { group?: string })[]): WindowTabs {
  return pages.length ? { ...state, tabs: [...state.tabs, ...pages.map((page) => ({ ...page, kind: 'page' as const }))] } : state
}

/** Replaces a tab with the page that was drawn inside it. Back leads to what the tab showed. */
export function pageTakesOver(state: WindowTabs, { page, tab, url }: { page: string; tab: string; url: string }): WindowTabs {
  const arriving = state.tabs.find(({ id }) => id === page)
  const taken = state.tabs.find(({ id }) => id === tab)
  if (arriving?.kind !== 'page' || !taken || arriving === taken) return state
  const { group } = arriving
  const without = { ...state, tabs: state.tabs.filter((one) => one !== arriving) }
  const left = group !== undefined && state.activeByGroup[group] === page ? pointAt(without, group, undefined) : without
  return replaceTab(left, tab, visitInTab(taken, { ...(visitOf(arriving) as PageVisit), url }))
}

export function patchPage(state: WindowTabs, id: string, changes: Partial<Pick<PageVisit, 'favicon' | 'title' | 'url'>>): WindowTabs {
  return mapTab(state, id, (tab) => {
    const isNew = tab.kind === 'page' && (['favicon', 'title', 'url'] as const).some((key) => key in changes && changes[key] !== tab[key])
    return isNew ? { ...tab, ...changes } : tab
  })
}

export const pageNavigated = (state: WindowTabs, id: string, url: string) => patchPage(state, id, { url })

/** Whether two addresses mean the same page. */
export function sameAddress(one: string | undefined, other: string | undefined): boolean {
  if (one === other) return true
  const [a, b] = [one, other].map((address) => (address === undefined ? undefined : URL.parse(address)?.href))
  return a !== undefined && a === b
}

/** What stays the same when something else replaces a tab's content, so that the strip still sees the same tab. */
function standingOf(tab: WindowTab): Pick<WindowTab, 'group' | 'stripKey' | 'isOpened'> {
  return {
    ...(tab.group === undefined ? {} : { group: tab.group }),
    stripKey: stripKeyOf(tab),
    ...(tab.isOpened === undefined ? {} : { isOpened: tab.isOpened }),
  }
}

function mapScreen(state: WindowTabs, id: string, change: (tab: ScreenTab) => ScreenTab): WindowTabs {
  return mapTab(state, id, (tab) => (tab.kind === 'screen' ? change(tab) : tab))
}

function identityOfPageFile(url: string | undefined): string | undefined {
  const path = url === undefined ? undefined : hostPathOfFileUrl(url)
  return path === undefined ? undefined : tabIdentityOf(fileHref(path))
}

function handsOff(href: string, arriving: Visit): boolean {
  const screen = matchScreen(href)
  if (arriving.kind !== 'page' || screen.kind !== 'computer' || !screen.file) return false
  return identityOfPageFile(arriving.url) === tabIdentityOf(href)
}
