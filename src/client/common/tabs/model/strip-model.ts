import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { neighborAt, TabsModelSchema, type AppTab, type TabHistory, type TabsModel } from '../../../../shared/kept-tabs.ts'
import { INBOX_HREF, matchScreen } from '../../../../shared/screen-routes.ts'
import { asksMoreThan, tabIdentityOf } from '../../../../shared/tab-identity.ts'
import { siteGroupOf, siteGroupsOf } from '../../../../shared/tab-groups.ts'
import { pushed } from './tab-history.ts'

/**
 * The window's strip as a value: its tabs, the selected one and recently closed ones. Each operation returns a model with at least one tab,
 * one of which is selected. If there is nothing to do, it returns the same object.
 */
export const MAX_RECENTLY_CLOSED = 25

/** Creates an id that is unique across all windows, because strips are merged and tabs move between them. */
export const freshTabId = (): string => StoreId.newTabId()

type NewTab = { id: string; pathname: string }

export function freshTabsModel(pathname: string = INBOX_HREF, id = freshTabId()): TabsModel {
  return { tabs: [{ id, pathname }], selectedId: id, recentlyClosed: [] }
}

/** Reads a saved strip. Returns `fresh` if it can't be read or has no tabs. */
export function readTabsModel(kept: unknown, fresh: TabsModel): TabsModel {
  const { data: model } = TabsModelSchema.safeParse(kept)
  if (!model?.tabs.length) return fresh
  return model.tabs.some(({ id }) => id === model.selectedId) ? model : { ...model, selectedId: model.tabs[0].id }
}

export function selectTab(model: TabsModel, id: string): TabsModel {
  return model.selectedId === id || !model.tabs.some((tab) => tab.id === id) ? model : { ...model, selectedId: id, openedFrom: [] }
}

/** Records a tab's current address, as reported by its router. */
export function setTabPathname(model: TabsModel, id: string, { pathname, history }: { pathname: string; history?: TabHistory }): TabsModel {
  return changeTab(model, id, (tab) => ({ ...tab, pathname, history }))
}

/** Adds a tab at the end of the strip. */
export function addTab(model: TabsModel, { select, ...tab }: NewTab & { history?: TabHistory; select: boolean }): TabsModel {
  const added = { ...model, tabs: [...model.tabs, tab] }
  return select ? { ...added, selectedId: tab.id, openedFrom: pathTo(model) } : added
}

const pathTo = ({ openedFrom = [], selectedId }: TabsModel) => (selectedId === null ? [] : [...openedFrom, selectedId])

/** Closes a tab. If it was the last one, `newTab` replaces it. */
export function closeTab(model: TabsModel, id: string, newTab: NewTab, now = Date.now()): TabsModel {
  const index = model.tabs.findIndex((tab) => tab.id === id)
  if (index < 0) return model
  return { ...removeTab(model, id, newTab), recentlyClosed: withClosed(model, [index], now) }
}

/** Removes a tab that moved to another window. It still exists there, so it isn't listed as closed. */
export function removeTab(model: TabsModel, id: string, newTab: NewTab): TabsModel {
  const index = model.tabs.findIndex((tab) => tab.id === id)
  if (index < 0) return model
  const tabs = model.tabs.toSpliced(index, 1)
  if (!tabs.length) return { ...model, tabs: [{ id: newTab.id, pathname: newTab.pathname }], selectedId: newTab.id }
  if (model.selectedId !== id) return { ...model, tabs }
  const next = neighborAt(model, index)?.id ?? null
  return { ...model, tabs, selectedId: next, openedFrom: model.openedFrom?.filter((from) => from !== next) }
}

/**
 * Opens a copy to the right of a tab. With `pathname`, the copy starts there without any history, because two tabs can't show the same
 * page.
 */
export function duplicateTab(model: TabsModel, id: string, { newId, pathname }: { newId: string; pathname?: string }): TabsModel {
  const index = model.tabs.findIndex((tab) => tab.id === id)
  if (index < 0) return model
  const { history, ...source } = model.tabs[index]
  const copy: AppTab =
    pathname === undefined ? { ...source, ...(history ? { history } : {}), id: newId } : { ...source, id: newId, pathname }
  return { ...model, tabs: model.tabs.toSpliced(index + 1, 0, copy), selectedId: newId, openedFrom: pathTo(model) }
}

/** Reopens a closed tab in its old position with a new id, by default the one closed last. `at` chooses an address from its history. */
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

/** Closes the tabs for which `closes` returns true. It receives the index of the tab and that of the kept tab, which is then selected. */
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

/** Takes a tab without a router to an address. Its router starts there once the tab is selected. */
export function walkTab(model: TabsModel, id: string, href: string): TabsModel {
  return changeTab(model, id, (tab) => ({ ...tab, pathname: href, history: pushed(historyOf(tab), href) }))
}

/** Whether the person has gone to another tab, file, place or chat. */
export function isElsewhere(before: TabsModel, now: TabsModel): boolean {
  const [was, is] = [before, now].map(({ selectedId, tabs }) => tabs.find(({ id }) => id === selectedId))
  if (!was || !is || was.id !== is.id) return was !== is
  // With its first letter, a new chat gets the address of its draft, and then that of its chat.
  const isNewChat = historyOf(was).index === historyOf(is).index && matchScreen(was.pathname).kind === 'inbox'
  return !isNewChat && thingAt(was.pathname) !== thingAt(is.pathname)
}
const thingAt = (href: string) => tabIdentityOf(href) ?? href.replace(/\?.*/s, '')

export const historyOf = (tab: AppTab): TabHistory => tab.history ?? { entries: [tab.pathname], index: 0 }

/** The strip tab that shows what an address shows, preferably the selected one. */
function stripTabShowing(model: TabsModel, href: string, homeDir?: string): AppTab | undefined {
  const identity = tabIdentityOf(href, homeDir)
  // Only one tab can show a site, and always at the same address.
  const isSite = matchScreen(href).kind === 'site'
  const showing = model.tabs.filter(({ pathname }) =>
    isSite ? pathname === href : identity !== undefined && tabIdentityOf(pathname, homeDir) === identity,
  )
  return showing.find(({ id }) => id === model.selectedId) ?? showing[0]
}

/** Finds the tab that already shows what an address shows. `walks` says whether it must go to that address first. */
export function showTabHere(model: TabsModel, href: string, homeDir?: string): { tab: AppTab; walks: boolean } | undefined {
  const tab = stripTabShowing(model, href, homeDir)
  return tab && { tab, walks: asksMoreThan(href, tab.pathname) }
}

/** Whether a closed tab is worth reopening. A new tab that was never used isn't. */
export function isTabInteresting(tab: AppTab): boolean {
  return matchScreen(tab.pathname).kind !== 'newTab'
}

/** Every site group in a strip's tabs, including their back and forward history. */
export function siteGroupsOfTabs(tabs: readonly AppTab[]): Set<string> {
  return siteGroupsOf(tabs.flatMap((tab) => [tab.pathname, ...historyOf(tab).entries]))
}

/** The site groups in the saved strips of other windows. Their closed tabs aren't included, because they hold no pages until they are reopened. */
export function siteGroupsInStrips(keptStrips: readonly unknown[]): Set<string> {
  return siteGroupsOfTabs(keptStrips.flatMap((kept) => TabsModelSchema.safeParse(kept).data?.tabs ?? []))
}

/** Whether a closed site tab can't be reopened, because none of its pages were kept. */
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
