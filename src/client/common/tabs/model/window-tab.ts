import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { TabHistorySchema, type TabHistory } from '../../../../shared/kept-tabs.ts'
import { newTabHrefOf } from '../../../../shared/tab-groups.ts'

/** A tab's earlier or later content, which back and forward return to. */
const ScreenVisitSchema = z.object({
  id: z.string().min(1),
  kind: z.literal('screen'),
  href: z.string(),
  history: TabHistorySchema.optional().catch(undefined),
})
const PageVisitSchema = z.object({
  id: z.string().min(1),
  kind: z.literal('page'),
  /** Missing for a page that was opened blank. */
  url: z.string().optional(),
  title: z.string().optional(),
  favicon: z.string().optional(),
  openedAt: z.number().optional(),
  openedUrl: z.string().optional(),
})
const VisitSchema = z.discriminatedUnion('kind', [ScreenVisitSchema, PageVisitSchema])

const StandingSchema = z.object({
  /** The key of the group's owner. See `tab-groups`. */
  group: z.string().optional(),
  /** Identifies the tab in the strip. Stays the same when the tab changes between a screen and a page. */
  stripKey: z.string().optional(),
  /** Set by whoever opened the tab. It stays when the tab's content is replaced. */
  isOpened: z.boolean().optional(),
  /** In both lists, the nearest visit is last. */
  past: z.array(VisitSchema).optional(),
  future: z.array(VisitSchema).optional(),
})

/** A group tab: a screen of the app, or a page of the built-in browser. */
export const WindowTabSchema = z.discriminatedUnion('kind', [
  ScreenVisitSchema.extend(StandingSchema.shape),
  PageVisitSchema.extend(StandingSchema.shape),
])

type ScreenVisit = z.infer<typeof ScreenVisitSchema>
export type PageVisit = z.infer<typeof PageVisitSchema>
export type Visit = ScreenVisit | PageVisit
type Standing = z.infer<typeof StandingSchema>
export type ScreenTab = ScreenVisit & Standing
export type PageTab = PageVisit & Standing
export type WindowTab = ScreenTab | PageTab

export const newScreenId = (): string => StoreId.newTabId()

export const stripKeyOf = (tab: WindowTab) => tab.stripKey ?? tab.id

export const historyOf = (tab: ScreenVisit): TabHistory => tab.history ?? { entries: [tab.href], index: 0 }

/** The path of the file whose page the tab shows. */
export const filePathOf = (tab: Visit): string | undefined =>
  tab.kind === 'page' && tab.url !== undefined ? hostPathOfFileUrl(tab.url) : undefined

/** The tab's current content, without its history and its position in the strip. */
export function visitOf(tab: WindowTab): Visit {
  const { group: _group, stripKey: _key, isOpened: _opened, past: _past, future: _future, ...visit } = tab
  return visit
}

/** A group's new tab, as the visit before a page that was opened there. */
export function newTabVisit(group: string | undefined, id: string): ScreenVisit {
  return { id, kind: 'screen', href: newTabHrefOf(group) }
}

/** Whether a tab is its group's new tab. */
export function isHomeTab(tab: WindowTab): tab is ScreenTab {
  return tab.kind === 'screen' && tab.href === newTabHrefOf(tab.group)
}

/** Whether a tab has always been a new tab. Whatever is opened can then replace it. */
export function isFreshTab(tab: WindowTab): boolean {
  return isHomeTab(tab) && !tab.past?.length && historyOf(tab).entries.length === 1
}
