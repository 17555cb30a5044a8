// Fits the parts of a trail into one line. First the names get shorter, starting with the longest. Then parts fold to their icons. The last
// name is shortened last. All widths are in CSS pixels.

/** The measurements of a part at full width. */
export type CrumbSize = {
  name: number
  /** The space between icon and name. */
  gap: number
  /** The width without the name: the icon and the space around it. */
  markOnly: number
  /** The width of the icon, for a part that has one only while it is folded. */
  foldMark?: number
}
/** A folded part shows only its icon. */
export type CrumbFit = { kind: 'whole' } | { kind: 'folded' } | { kind: 'cut'; width: number }

export type TrailRoom = {
  /** The smallest width of a shortened name. */
  floor: number
  /** The space to keep free at the end. */
  reserve: number
  separator: number
  width: number
}

const WHOLE: CrumbFit = { kind: 'whole' }
const FOLDED: CrumbFit = { kind: 'folded' }
/** Enough halvings to narrow the search to less than a pixel. */
const HALVINGS = 24

const foldedWidth = ({ foldMark = 0, markOnly }: CrumbSize) => markOnly + foldMark
/** The width around the name of a part that isn't folded. */
const aroundName = ({ foldMark, gap, markOnly }: CrumbSize) => markOnly + (foldMark === undefined ? gap : 0)

const sum = (numbers: readonly number[]) => numbers.reduce((total, one) => total + one, 0)

/**
 * Divides the free width among names. The longest names are shortened first, but none below its floor. Returns undefined if even the floors
 * don't fit.
 */
export function shareWidths(names: readonly number[], floors: readonly (number | undefined)[], free: number): number[] | undefined {
  if (sum(names) <= free) return [...names]
  const capped = (cap: number) => names.map((name, index) => Math.min(name, Math.max(cap, floors[index] ?? 0)))
  if (sum(capped(0)) > free) return undefined
  let [low, high] = [0, Math.max(...names)]
  for (let step = 0; step < HALVINGS; step++) {
    const middle = (low + high) / 2
    if (sum(capped(middle)) <= free) low = middle
    else high = middle
  }
  return capped(low)
}

/** Which of `count` parts to fold at each stage. Parts near the end fold last, because the person is most likely to need them. */
export function foldStages(count: number): number[][] {
  const upTo = (from: number, end: number) => Array.from({ length: Math.max(0, end - from) }, (_, index) => from + index)
  return [
    [],
    ...(count > 3 ? [upTo(1, count - 2)] : []),
    ...(count > 2 ? [upTo(0, count - 2)] : []),
    ...(count > 1 ? [upTo(0, count - 1)] : []),
  ]
}

export function fitTrail(sizes: readonly CrumbSize[], { hasMark, ...room }: TrailRoom & { hasMark: readonly boolean[] }): CrumbFit[] {
  if (!sizes.length) return []
  const last = sizes.length - 1
  const inside = room.width - room.reserve - last * room.separator
  const floorOf = ({ name }: CrumbSize) => Math.min(name, room.floor)
  const stages = foldStages(sizes.length).map((stage) => new Set(stage.filter((index) => hasMark[index])))
  for (const folded of stages) {
    const shared = sizes.flatMap((_, index) => (index === last || folded.has(index) ? [] : [index]))
    const fixed = sum(sizes.map((size, index) => (folded.has(index) ? foldedWidth(size) : aroundName(size)))) + sizes[last].name
    const names = shared.map((index) => sizes[index].name)
    const widths = shareWidths(
      names,
      shared.map((index) => floorOf(sizes[index])),
      inside - fixed,
    )
    if (widths) return sizes.map(({ name }, index) => (folded.has(index) ? FOLDED : shownAt(name, widths[shared.indexOf(index)] ?? name)))
  }
  const folded = stages.at(-1)!
  // A line of icons alone wouldn't say anything, so the last name gets the space, and the parts before it are clipped.
  const rest = room.width - room.reserve - aroundName(sizes[last])
  return sizes.map((size, index) => {
    if (index === last) return shownAt(size.name, Math.max(rest, floorOf(size)))
    return folded.has(index) ? FOLDED : shownAt(size.name, floorOf(size))
  })
}

const shownAt = (name: number, width: number): CrumbFit => (width < name ? { kind: 'cut', width } : WHOLE)

const shownName = (fit: CrumbFit, size: CrumbSize) => (fit.kind === 'cut' ? fit.width : size.name)

/** The width of a trail with these fits. It is wider than the available space if even the shortest form doesn't fit. */
function trailWidth(fits: readonly CrumbFit[], sizes: readonly CrumbSize[], { reserve, separator }: TrailRoom): number {
  const parts = fits.map((fit, index) =>
    fit.kind === 'folded' ? foldedWidth(sizes[index]) : aroundName(sizes[index]) + shownName(fit, sizes[index]),
  )
  return reserve + Math.max(0, fits.length - 1) * separator + sum(parts)
}

/** How far a trail reaches over its start if even the shortest form doesn't fit: by whole parts, since a piece of an icon looks broken. */
export function hiddenWidth(fits: readonly CrumbFit[], sizes: readonly CrumbSize[], room: TrailRoom): number {
  const overflow = trailWidth(fits, sizes, room) - room.width
  // Widths that fill the line exactly may add up to slightly more.
  if (overflow < 1) return 0
  const starts = fits.slice(1).map((_, index) => trailWidth(fits.slice(0, index + 1), sizes, { ...room, reserve: 0 }) + room.separator)
  return starts.find((start) => start >= overflow) ?? starts.at(-1) ?? 0
}

/**
 * The fits while a pointed-at part shows its whole name. The last part gives up the space for it, so that nothing moves under the pointer.
 */
export function fitPointed(fits: readonly CrumbFit[], sizes: readonly CrumbSize[], pointed: number, room: TrailRoom): readonly CrumbFit[] {
  const last = fits.length - 1
  if (pointed < 0 || pointed >= last) return fits
  // A folded part keeps its icon, because the pointer is over it.
  const { gap, name } = sizes[pointed]
  const growth = fits[pointed].kind === 'folded' ? gap + name : name - shownName(fits[pointed], sizes[pointed])
  const shown = shownName(fits[last], sizes[last])
  const overflow = Math.max(0, trailWidth(fits, sizes, room) + growth - room.width)
  const width = Math.max(shown - overflow, Math.min(sizes[last].name, room.floor))
  return width < shown ? fits.with(last, { kind: 'cut', width }) : fits
}
