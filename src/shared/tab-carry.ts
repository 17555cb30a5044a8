import { z } from 'zod'
import { AppTabSchema, type AppTab, type ClosedTab } from './kept-tabs.ts'

/** The pages that are being edited in a window, by the strip's tabs that show them. */
export const EditedPagesSchema = z.record(z.string(), z.array(z.string()))
export type EditedPages = z.infer<typeof EditedPagesSchema>

/** What a tab takes along when it goes to another window. Pages of the web are named by their tabs' ids. */
export const MovingTabSchema = z.object({
  tab: AppTabSchema,
  /** The pages of the tab's group, when no other tab of its window shows them. */
  pages: z.array(z.string()),
  /** Those of the tab that comes up in its place; they stay. */
  neighborPages: z.array(z.string()),
  /** Those drawn inside the tab itself. */
  hostedPages: z.array(z.string()),
  editedPages: EditedPagesSchema,
})
export type MovingTab = z.infer<typeof MovingTabSchema>

/** In screen pixels. */
export const PointSchema = z.object({ x: z.number(), y: z.number() })
export type Point = z.infer<typeof PointSchema>

export const TabDestinationSchema = z.union([z.object({ kind: z.literal('new') }), z.object({ id: z.string() })])
export type TabDestination = z.infer<typeof TabDestinationSchema>

/** What a window is told while a tab is carried: nothing lies over its strip, or this tab does, so far from the window's left edge. */
export type CarryView = { kind: 'row' } | { kind: 'incoming'; tab: AppTab; clientX: number; pointInTab: number }

/**
 * What came of letting a tab go, for the window it was taken from: nothing changed hands; the window stands alone with the tab, and its
 * others have a window of their own; the tab left; the window's only tab left, and the window closes; the window has the tabs and the
 * place of the one that the tab was dropped on.
 */
export type CarryEnd = 'none' | 'keepsTab' | 'losesTab' | 'closes' | 'takesStrip'

/** A tab for another window's strip, with what that window had closed when nothing of it stays. */
export type TakenTab = { tab: AppTab; index?: number; closed: ClosedTab[] }
