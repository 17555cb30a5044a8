/** The gap between two tabs. All widths are in layout pixels. */
export const GAP = 2
/** The width of the narrowest tab, which shows only its icon. */
export const MIN_TAB = 34
/** From this width on, a tab has room for its close button. */
export const CLOSE_FITS = 64
/** From this width on, a tab has room for its name beside its close button. */
export const NAME_FITS = 116

/** How much of a tab is shown: its full name and close button, whatever fits of them, or only its icon. */
export type TabDensity = 'full' | 'closable' | 'mark'

export type StripLayout = {
  density: TabDensity
  selectedDensity: TabDensity
  /** Whether the fixed tabs in the same row still show their names. */
  fixedIsNamed: boolean
  /** How many of the strip's tabs fit. */
  visibleCount: number
}

function tabDensity(width: number): TabDensity {
  if (width >= NAME_FITS) return 'full'
  return width >= CLOSE_FITS ? 'closable' : 'mark'
}

/** Decides what fits into a row. The selected tab keeps its name as long as the others keep their icons. */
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
