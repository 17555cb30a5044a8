import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { neighborAt, TabsModelSchema, type AppTab, type TabHistory, type TabsModel } from '../../../../shared/kept-tabs.ts'
import { INBOX_HREF, matchScreen } from '../../../../shared/screen-routes.ts'
import { asksMoreThan, tabIdentityOf } from '../../../../shared/tab-identity.ts'
import { siteGroupOf, siteGroupsOf } from '../../../../shared/tab-groups.ts'
import { pushed } from './tab-history.ts'

/**
 * The window's strip as a value: its tabs, the one that is up and those closed lately. Every operation
 * answers a new model that has a tab and one of them up; one that finds nothing to do answers the
 * model it was given.
 */
export const MAX_RECENTLY_CLOSED = 25

/** Unique everywhere, not only in this window: strips are joined and tabs carried from one to another. */
export const freshTabId = (): string => StoreId.newTabId()

type NewTab = { id: string; pathname: string }

export function freshTabsModel(pathname: string = INBOX_HREF, id = freshTabId()): TabsModel {
  return { tabs: [{ id, pathname }], selectedId: id, recentlyClosed: [] }
}

/** A kept strip as this build uses it; one that cannot be read or has no tab gives the fresh model. */
export function readTabsModel(kept: unknown, fresh: TabsModel): TabsModel {
  const { data: model } = TabsModelSchema.safeParse(kept)
  if (!model?.tabs.length) return fresh
  return model.tabs.some(({ id }) => id === model.selectedId) ? model : { ...model, selectedId: model.tabs[0].id }
}

export function selectTab(model: TabsModel, id: string): TabsModel {
  return model.selectedId === id || !model.tabs.some((tab) => tab.id === id) ? model : { ...model, selectedId: id }
}

/** Where a tab stands now, as its router reports it. */
export function setTabPathname(model: TabsModel, id: string, { pathname, history }: { pathname: string; history?: TabHistory }): TabsModel {
  return changeTab(model, id, (tab) => ({ ...tab, pathname, history }))
}

/** A new tab at the strip's end. */
export function addTab(model: TabsModel, { select, ...tab }: NewTab & { history?: TabHistory; select: boolean }): TabsModel {
  return { ...model, tabs: [...model.tabs, tab], selectedId: select ? tab.id : model.selectedId }
}

/** Closes a tab; `newTab` stands alone when it was the last. */
export function closeTab(model: TabsModel, id: string, newTab: NewTab, now = Date.now()): TabsModel {
  const index = model.tabs.findIndex((tab) => tab.id === id)
  if (index < 0) return model
  return { ...removeTab(model, id, newTab), recentlyClosed: withClosed(model, [index], now) }
}

/** Takes a tab out that went to another window: it lives on there, so it is not among the closed ones. */
export function removeTab(model: TabsModel, id: string, newTab: NewTab): TabsModel {
  const index = model.tabs.findIndex((tab) => tab.id === id)
  if (index < 0) return model
  const tabs = model.tabs.toSpliced(index, 1)
  if (!tabs.length) return { ...model, tabs: [{ id: newTab.id, pathname: newTab.pathname }], selectedId: newTab.id }
  return { ...model, tabs, selectedId: model.selectedId === id ? (neighborAt(model.tabs, index)?.id ?? null) : model.selectedId }
}

/** A copy right of the tab. With a `pathname` it starts there, without a way back: no two tabs can hold one page. */
export function duplicateTab(model: TabsModel, id: string, { newId, pathname }: { newId: string; pathname?: string }): TabsModel {
  const index = model.tabs.findIndex((tab) => tab.id === id)
  if (index < 0) return model
  const { history, ...source } = model.tabs[index]
  const copy: AppTab =
    pathname === undefined ? { ...source, ...(history ? { history } : {}), id: newId } : { ...source, id: newId, pathname }
  return { ...model, tabs: model.tabs.toSpliced(index + 1, 0, copy), selectedId: newId }
}

/** Brings a closed tab back to its place, by default the newest, under a new id; at an address of its history, if one is given. */
export function reopenClosed(model: TabsModel, { at, entry = 0, id }: { at?: string; entry?: number; id: string }): TabsModel {
  const closed = model.recentlyClosed[entry]
  if (!closed) return model
  const { closedAt: _closedAt, index = model.tabs.length, ...left } = closed
  const { entries } = historyOf(left)
  const step = at === undefined || left.pathname === at ? -1 : entries.lastIndexOf(at)
  const tab = step < 0 ? left : { id: left.id, pathname: entries[step], history: { entries, index: step } }
  const place = Math.min(Math.max(index, 0), model.tabs.length)
  return {
    tabs: model.tabs.toSpliced(place, 0, { ...tab, id }),
    selectedId: id,
    recentlyClosed: model.recentlyClosed.toSpliced(entry, 1),
  }
}

/** Closes the tabs that `closes` picks by their place and that of the kept tab, which stays and comes up. */
export function closeWhere(
  model: TabsModel,
  keep: string,
  closes: (index: number, keptIndex: number) => boolean,
  now = Date.now(),
): TabsModel {
  const keptIndex = model.tabs.findIndex((tab) => tab.id === keep)
  const picked =
    keptIndex < 0
      ? []
      : model.tabs
          .keys()
          .filter((index) => index !== keptIndex && closes(index, keptIndex))
          .toArray()
  if (!picked.length) return model
  return {
    tabs: model.tabs.filter((_, index) => !picked.includes(index)),
    selectedId: keep,
    recentlyClosed: withClosed(model, picked, now),
  }
}

/** A tab without a router, one step on at an address; its router starts from there when it comes up. */
export function walkTab(model: TabsModel, id: string, href: string): TabsModel {
  return changeTab(model, id, (tab) => ({ ...tab, pathname: href, history: pushed(historyOf(tab), href) }))
}

export const historyOf = (tab: AppTab): TabHistory => tab.history ?? { entries: [tab.pathname], index: 0 }

/** The strip tab that shows what an address shows; the one that is up goes first. */
function stripTabShowing(model: TabsModel, href: string, homeDir?: string): AppTab | undefined {
  const identity = tabIdentityOf(href, homeDir)
  const showing = identity === undefined ? [] : model.tabs.filter(({ pathname }) => tabIdentityOf(pathname, homeDir) === identity)
  return showing.find(({ id }) => id === model.selectedId) ?? showing[0]
}

/** What it takes to show an address in the tab that already shows its thing, or nothing without one. */
export function showTabHere(model: TabsModel, href: string, homeDir?: string): { tab: AppTab; walks: boolean } | undefined {
  const tab = stripTabShowing(model, href, homeDir)
  return tab && { tab, walks: asksMoreThan(href, tab.pathname) }
}

/** Whether a closed tab is worth bringing back: a new tab that never became anything is not. */
export function isTabInteresting(tab: AppTab): boolean {
  return matchScreen(tab.pathname).kind !== 'newTab'
}

/** Every site group that tabs of a strip stand on, also further back or ahead in their history. */
export function siteGroupsOfTabs(tabs: readonly AppTab[]): Set<string> {
  return siteGroupsOf(tabs.flatMap((tab) => [tab.pathname, ...historyOf(tab).entries]))
}

/** The site groups that other windows' kept strips stand on. Their closed tabs hold no page any more. */
export function siteGroupsInStrips(keptStrips: readonly unknown[]): Set<string> {
  return siteGroupsOfTabs(keptStrips.flatMap((kept) => TabsModelSchema.safeParse(kept).data?.tabs ?? []))
}

/** Whether a closed site tab cannot come back, because none of its pages were put away for it. */
export function isGoneSite(pathname: string, putAwaySites: Readonly<Record<string, readonly unknown[]>>): boolean {
  const screen = matchScreen(pathname)
  return screen.kind === 'site' && !putAwaySites[siteGroupOf(screen.id)]?.length
}

function changeTab(model: TabsModel, id: string, change: (tab: AppTab) => AppTab): TabsModel {
  return model.tabs.some((tab) => tab.id === id) ? { ...model, tabs: model.tabs.map((tab) => (tab.id === id ? change(tab) : tab)) } : model
}

function withClosed(model: TabsModel, indexes: number[], closedAt: number): TabsModel['recentlyClosed'] {
  const closed = indexes.map((index) => ({ ...model.tabs[index], closedAt, index })).filter(isTabInteresting)
  return [...closed, ...model.recentlyClosed].slice(0, MAX_RECENTLY_CLOSED)
}
