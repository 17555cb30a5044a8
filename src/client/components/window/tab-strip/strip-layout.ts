/** Between two tabs. All widths are layout pixels. */
export const GAP = 2
/** The narrowest tab: its mark alone. */
export const MIN_TAB = 34
/** From here on a tab has room for its close button. */
export const CLOSE_FITS = 64
/** From here on it has room for its name. */
export const NAME_FITS = 96

/** How much of a tab is drawn: its whole name with a close button, what fits of either, or its mark alone. */
export type TabDensity = 'full' | 'closable' | 'mark'

export type StripLayout = {
  density: TabDensity
  selectedDensity: TabDensity
  /** Whether the fixed tabs in the same row still show their names. */
  fixedIsNamed: boolean
  /** How many of the strip tabs have room. */
  visibleCount: number
}

function tabDensity(width: number): TabDensity {
  if (width >= NAME_FITS) return 'full'
  return width >= CLOSE_FITS ? 'closable' : 'mark'
}

/** What fits into the room of a row. The tab that is up keeps its name for as long as the others keep their marks. */
export function stripLayout(room: number, count: number, fixedCount = 0): StripLayout {
  if (room <= 0 || count + fixedCount === 0) return { density: 'full', selectedDensity: 'full', fixedIsNamed: true, visibleCount: count }
  const slots = Math.floor((room + GAP) / (MIN_TAB + GAP)) - fixedCount
  const visibleCount = Math.max(1, Math.min(count, slots))
  const drawn = visibleCount + fixedCount
  const content = room - GAP * (drawn - 1)
  const share = content / drawn
  if (share >= NAME_FITS) return { density: 'full', selectedDensity: 'full', fixedIsNamed: true, visibleCount }
  const reserve = Math.min(NAME_FITS, content - MIN_TAB * (drawn - 1))
  if (visibleCount === 1 || reserve < CLOSE_FITS)
    return { density: tabDensity(share), selectedDensity: tabDensity(share), fixedIsNamed: false, visibleCount }
  return {
    density: tabDensity((content - reserve) / (visibleCount - 1)),
    selectedDensity: tabDensity(reserve),
    fixedIsNamed: false,
    visibleCount,
  }
}

export const isSameLayout = (one: StripLayout, other: StripLayout): boolean =>
  one.density === other.density &&
  one.selectedDensity === other.selectedDensity &&
  one.fixedIsNamed === other.fixedIsNamed &&
  one.visibleCount === other.visibleCount
