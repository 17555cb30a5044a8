import { z } from 'zod'
import { tabIdentityOf } from './tab-identity.ts'

/** A tab's way back and forward; `index` names the entry it stands on. */
export const TabHistorySchema = z
  .object({ entries: z.array(z.string()).min(1), index: z.int() })
  .transform(({ entries, index }) => ({ entries, index: Math.min(Math.max(index, 0), entries.length - 1) }))
export type TabHistory = z.infer<typeof TabHistorySchema>

/** A strip tab: one of the window’s own, each on a screen with a way back. Without a history it stands on one entry, its `pathname`. */
export const AppTabSchema = z.object({
  id: z.string().min(1),
  /** The screen address at which it stands, with its search part. */
  pathname: z.string(),
  // A damaged way back costs the way back, not the strip tabs.
  history: TabHistorySchema.optional().catch(undefined),
  title: z.string().optional().catch(undefined),
  iconName: z.string().optional().catch(undefined),
  /** How the tab was left in the window it came from, until it has been drawn in this one. */
  arrivingView: z.unknown().optional(),
  /** Which of its pages were being edited there. */
  editedPages: z.array(z.string()).optional().catch(undefined),
})
export type AppTab = z.infer<typeof AppTabSchema>

const ClosedTabSchema = AppTabSchema.extend({
  /** Milliseconds since 1970. */
  closedAt: z.number().catch(0),
  /** Its place in the strip when it was closed. */
  index: z.int().optional().catch(undefined),
})
export type ClosedTab = z.infer<typeof ClosedTabSchema>

/** A window's strip as it is kept. Windows write it, and so does the main process when it moves tabs between them. */
export const TabsModelSchema = z.object({
  tabs: z.array(AppTabSchema),
  selectedId: z.string().nullable(),
  /** Newest first. */
  recentlyClosed: z.array(ClosedTabSchema),
})
export type TabsModel = z.infer<typeof TabsModelSchema>

export const NO_TABS: TabsModel = { tabs: [], selectedId: null, recentlyClosed: [] }

/** What the main process reads of a kept tab group: its tabs by id, in order, and the one that is up. */
export const KeptTabGroupSchema = z.object({
  tabs: z.array(z.looseObject({ id: z.string() })),
  active: z.string().optional(),
})

/** The tab that comes up when the one at `index` leaves: the next one, or the one before the last. */
export function neighborAt<Tab>(tabs: readonly Tab[], index: number): Tab | undefined {
  return tabs[index + 1] ?? tabs[index - 1]
}

/** The first window whose tab up shows what an address shows, else the first with any such tab. */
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
