import { keptAtom } from '../../../lib/kept-state.ts'

/** In layout pixels, as all widths here. */
export const PANE_NARROWEST_PX = 300
const CONVERSATION_NARROWEST_PX = 360

/** The part of the row that the tabs beside a chat take; all windows share it. */
export const paneShareAtom = keptAtom<number>('layout', 'pane-share.v1', 0.5, (kept, first) =>
  typeof kept === 'number' && kept >= 0 && kept <= 1 ? kept : first,
)

/** The pane's width in a row. A share of 1 is the widest that leaves the conversation its room. */
export const widthOfShare = (share: number, row: number): number =>
  Math.max(PANE_NARROWEST_PX, Math.min(row - CONVERSATION_NARROWEST_PX, Math.round(share * row)))

/** Whether a row has room for one of both only. */
export const paneFillsRow = (row: number): boolean => row < PANE_NARROWEST_PX + CONVERSATION_NARROWEST_PX

/** A row that changes its width leaves the conversation its own for as long as the pane can take the difference. */
export const widthBeside = (conversation: number, row: number): number =>
  Math.min(widthOfShare(1, row), Math.max(PANE_NARROWEST_PX, row - conversation))

type PanePress = 'shut' | 'select-newest' | 'new-tab' | 'open'

/** What a press of the pane's toggle does. */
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
