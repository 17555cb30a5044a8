import { keptAtom } from '../base/kept-state.ts'

/** In layout pixels, like all widths here. */
export const PANE_NARROWEST_PX = 300
export const CONVERSATION_NARROWEST_PX = 360

/** The share of the row that the tabs beside a chat take. All windows use the same. */
export const paneShareAtom = keptAtom<number>('layout', 'pane-share.v1', 0.5, (kept, first) =>
  typeof kept === 'number' && kept >= 0 && kept <= 1 ? kept : first,
)

/** Converts a share into the pane's width in a row. A share of 1 is the widest that leaves enough room for the conversation. */
export const widthOfShare = (share: number, row: number): number =>
  Math.max(PANE_NARROWEST_PX, Math.min(row - CONVERSATION_NARROWEST_PX, Math.round(share * row)))

/** The same width in CSS, for a row that isn't measured yet. */
export const cssWidthOfShare = (share: number): string =>
  `max(${PANE_NARROWEST_PX}px, min(100% - ${CONVERSATION_NARROWEST_PX}px, ${share * 100}%))`

/** Whether a row has room for only one of the two. */
export const paneFillsRow = (row: number): boolean => row < PANE_NARROWEST_PX + CONVERSATION_NARROWEST_PX

/** The pane's width after the row has changed. The conversation keeps its width as long as the pane can make up the difference. */
export const paneWidthAfterResize = (conversation: number, row: number): number =>
  Math.min(widthOfShare(1, row), Math.max(PANE_NARROWEST_PX, row - conversation))

type PanePress = 'shut' | 'select-newest' | 'new-tab' | 'open'

/** Decides what a click on the pane's toggle does. */
export function panePress({
  group,
  hasTabs,
  isShowing,
  up,
}: {
  group?: string
  hasTabs: boolean
  isShowing: boolean
  up?: unknown
}): PanePress {
  if (group === undefined) return 'new-tab'
  if (isShowing) return 'shut'
  if (up) return 'open'
  return hasTabs ? 'select-newest' : 'new-tab'
}
