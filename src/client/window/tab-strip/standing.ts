import type { AppTab } from '../../../shared/kept-tabs.ts'
import { scaleOf } from '../../kit/tools/scale-of.ts'

/** How far a carried tab must be past the middle of another tab to take its place. */
const TAKES_PLACE_PAST_PX = 8
/** For a tab before the carried one the threshold is lower, so that the two don't keep swapping. */
const STAYS_BEFORE_PX = -8

/** The visible tabs of a row. */
export const tabsIn = (row: Element): HTMLElement[] =>
  Array.from(row.querySelectorAll<HTMLElement>('[role=tab][data-tab-key]:not([aria-hidden=true])'))

/** How far to shift a tab, in layout pixels, so that its left edge is at `x` on screen. Keeps the tab inside its row. */
export function offsetToStandAt(tab: HTMLElement, x: number): number {
  const row = tab.closest<HTMLElement>('[role=tablist]')
  if (!row) return 0
  const { left, right } = row.getBoundingClientRect()
  const zoom = scaleOf(row)
  const stands = left + (tab.offsetLeft - row.scrollLeft) * zoom
  const farthest = right - tab.offsetWidth * zoom
  return (Math.max(left, Math.min(x, farthest)) - stands) / zoom
}

/**
 * The index in the strip for a tab with its left edge at `x` on screen. Uses layout positions. Painted ones change while tabs move aside,
 * which would change the result again.
 */
export function stripIndexAt(x: number, tabs: readonly Pick<AppTab, 'id'>[], carriedId: string): number {
  const row = document.querySelector<HTMLElement>('[data-app-tab-strip] [role=tablist]')
  if (!row) return 0
  const rowLeft = row.getBoundingClientRect().left
  const zoom = scaleOf(row)
  const drawn = tabsIn(row).map((tab) => ({ key: tab.dataset.tabKey ?? '', left: tab.offsetLeft - row.scrollLeft, width: tab.offsetWidth }))
  const carried = drawn.findIndex(({ key }) => key === carriedId)
  const slot = carried < 0 ? 0 : (drawn[carried + 1]?.left ?? drawn[carried].left + drawn[carried].width) - drawn[carried].left
  const passed = drawn.findLast(({ key, left, width }, index) => {
    if (index === carried || !tabs.some(({ id }) => id === key)) return false
    const isAfter = carried >= 0 && index > carried
    const standing = isAfter ? left - slot : left
    const bias = carried >= 0 && !isAfter ? STAYS_BEFORE_PX : TAKES_PLACE_PAST_PX
    return x > rowLeft + (standing + width / 2 + bias) * zoom
  })
  return passed ? tabs.filter(({ id }) => id !== carriedId).findIndex(({ id }) => id === passed.key) + 1 : 0
}
