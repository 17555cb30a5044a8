import { z } from 'zod'
import { tabIdentityOf } from './tab-identity.ts'

/** A tab's history. `index` is the current entry. */
export const TabHistorySchema = z
  .object({ entries: z.array(z.string()).min(1), index: z.int() })
  .transform(({ entries, index }) => ({ entries, index: Math.min(Math.max(index, 0), entries.length - 1) }))
export type TabHistory = z.infer<typeof TabHistorySchema>

/** A strip tab: one of the window’s own tabs, which shows a screen and has a history. Without a history, `pathname` is its only entry. */
export const AppTabSchema = z.object({
  id: z.string().min(1),
  /** The address of the tab's screen, including its search parameters. */
  pathname: z.string(),
  // If the history is damaged, only drop the history and keep the tab.
  history: TabHistorySchema.optional().catch(undefined),
  title: z.string().optional().catch(undefined),
  iconName: z.string().optional().catch(undefined),
  /** The tab's view state from the window that it came from, until it has rendered in this one. */
  arrivingView: z.unknown().optional(),
  /** The pages of the tab that were being edited in that window. */
  editedPages: z.array(z.string()).optional().catch(undefined),
})
export type AppTab = z.infer<typeof AppTabSchema>

const ClosedTabSchema = AppTabSchema.extend({
  /** Milliseconds since 1970. */
  closedAt: z.number().catch(0),
  /** The tab's index in the strip when it was closed. */
  index: z.int().optional().catch(undefined),
})
export type ClosedTab = z.infer<typeof ClosedTabSchema>

/** A window's strip as it is stored. Windows write it, and so does the main process when it moves tabs between windows. */
export const TabsModelSchema = z.object({
  tabs: z.array(AppTabSchema),
  selectedId: z.string().nullable(),
  /** Where the person was when they opened the selected tab, and before that, if they haven't gone to another tab since. */
  openedFrom: z.array(z.string()).optional().catch(undefined),
  /** Newest first. */
  recentlyClosed: z.array(ClosedTabSchema),
})
export type TabsModel = z.infer<typeof TabsModelSchema>

export const NO_TABS: TabsModel = { tabs: [], selectedId: null, recentlyClosed: [] }

/** The parts of a stored tab group that the main process uses: the ids of its tabs in order, and the active one. */
export const KeptTabGroupSchema = z.object({
  tabs: z.array(z.looseObject({ id: z.string() })),
  active: z.string().optional(),
})

/**
 * Returns the tab that becomes active when the one at `index` is removed. As in browsers, whoever closes a tab that they have just opened is
 * back where they were. Otherwise, it is the next one or the previous one.
 */
export function neighborAt({ openedFrom = [], tabs }: Pick<TabsModel, 'openedFrom' | 'tabs'>, index: number): AppTab | undefined {
  const from = openedFrom.findLast((id) => tabs.some((tab) => tab.id === id))
  return tabs.find(({ id }) => id === from) ?? tabs[index + 1] ?? tabs[index - 1]
}

/** Returns the first window whose active tab shows the same as an address. If there is none, returns the first window with any such tab. */
export function stripShowing<Window>(
  href: string,
  strips: readonly { model: TabsModel; window: Window }[],
  homeDir?: string,
): Window | undefined {
  const identity = tabIdentityOf(href, homeDir)
  if (identity === undefined) return undefined
  const showing = strips.flatMap(({ model, window }) => {
    const tabs = model.tabs.filter(({ pathname }) => tabIdentityOf(pathname, homeDir) === identity)
    return tabs.length ? [{ window, isUp: tabs.some(({ id }) => id === model.selectedId) }] : []
  })
  return (showing.find(({ isUp }) => isUp) ?? showing[0])?.window
}
