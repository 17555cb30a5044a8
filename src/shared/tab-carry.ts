import { z } from 'zod'
import { AppTabSchema, type AppTab, type ClosedTab } from './kept-tabs.ts'

/** The pages that are being edited in a window, by the strip tabs that show them. */
export const EditedPagesSchema = z.record(z.string(), z.array(z.string()))
export type EditedPages = z.infer<typeof EditedPagesSchema>

/** What moves with a tab to another window. Web pages are identified by the ids of their tabs. */
export const MovingTabSchema = z.object({
  tab: AppTabSchema,
  /** The pages in the tab's group, unless another tab of its window shows them. */
  pages: z.array(z.string()),
  /** The pages of the tab that becomes active instead. They stay in the window. */
  neighborPages: z.array(z.string()),
  /** The pages that are rendered inside the tab itself. */
  hostedPages: z.array(z.string()),
  editedPages: EditedPagesSchema,
})
export type MovingTab = z.infer<typeof MovingTabSchema>

/** In screen pixels. */
export const PointSchema = z.object({ x: z.number(), y: z.number() })
export type Point = z.infer<typeof PointSchema>

export const TabDestinationSchema = z.union([z.object({ kind: z.literal('new') }), z.object({ id: z.string() })])
export type TabDestination = z.infer<typeof TabDestinationSchema>

/**
 * What a window shows of a tab that is being dragged: 'row' if no tab is over its strip, otherwise this tab and how far it is from the
 * window's left edge.
 */
export type CarryView = { kind: 'row' } | { kind: 'incoming'; tab: AppTab; clientX: number; pointInTab: number }

/**
 * What a window must do after one of its tabs was dropped. 'none': nothing moved. 'keepsTab': the window keeps only this tab, and its
 * others have moved to a new window. 'losesTab': the tab has moved away. 'closes': the window's only tab has moved away, so it closes.
 * 'takesStrip': the window takes over the tabs and the position of the window on which the tab was dropped.
 */
export type CarryEnd = 'none' | 'keepsTab' | 'losesTab' | 'closes' | 'takesStrip'

/** A tab that moves to another window's strip. If its old window closes, that window's recently closed tabs move as well. */
export type TakenTab = { tab: AppTab; index?: number; closed: ClosedTab[] }
