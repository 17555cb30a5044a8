import type { AppTab } from '../../../../shared/kept-tabs.ts'

/** How far past the middle of another tab a carried one takes its place. */
const TAKES_PLACE_PAST_PX = 8
/** A tab in front of the carried one gives way a little earlier, so that the two don't swap back and forth. */
const STAYS_BEFORE_PX = -8

export const zoomOf = (row: HTMLElement): number => row.getBoundingClientRect().width / row.offsetWidth || 1

/** The drawn tabs of a row. */
export const tabsIn = (row: Element): HTMLElement[] =>
  Array.from(row.querySelectorAll<HTMLElement>('[role=tab][data-tab-key]:not([aria-hidden=true])'))

/** How far a tab must be shifted, in layout pixels, to have its left edge at a place on screen, without leaving its row. */
export function offsetToStandAt(tab: HTMLElement, x: number): number {
  const row = tab.closest<HTMLElement>('[role=tablist]')
  if (!row) return 0
  const { left, right } = row.getBoundingClientRect()
  const zoom = zoomOf(row)
  const stands = left + (tab.offsetLeft - row.scrollLeft) * zoom
  const farthest = right - tab.offsetWidth * zoom
  return (Math.max(left, Math.min(x, farthest)) - stands) / zoom
}

/**
 * The index among the strip tabs at which one with its left edge at `x` on screen stands. Places are read from the layout: a tab that
 * moves aside is drawn elsewhere for a moment, and going by that would shift the answer again.
 */
export function stripIndexAt(x: number, tabs: readonly Pick<AppTab, 'id'>[], carriedId: string): number {
  const row = document.querySelector<HTMLElement>('[data-app-tab-strip] [role=tablist]')
  if (!row) return 0
  const rowLeft = row.getBoundingClientRect().left
  const zoom = zoomOf(row)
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
