// How the parts of a trail share its line: names grow short, the longest first; then parts fold to their marks; the last name is cut
// last. All widths are in CSS pixels.

/** One part as it is laid out whole. */
export type CrumbSize = {
  name: number
  /** Between a mark and the name. */
  gap: number
  /** The part without its name: its mark and the space around it. */
  markOnly: number
  /** The mark of a part that wears one only while it is folded. */
  foldMark?: number
}
/** Folded shows the mark alone. */
export type CrumbFit = { kind: 'whole' } | { kind: 'folded' } | { kind: 'cut'; width: number }

export type TrailRoom = {
  /** The narrowest that a shortened name becomes. */
  floor: number
  /** Kept free at the trail's end. */
  reserve: number
  separator: number
  width: number
}

const WHOLE: CrumbFit = { kind: 'whole' }
const FOLDED: CrumbFit = { kind: 'folded' }
/** Halves the longest name's width to less than any pixel. */
const HALVINGS = 24

const foldedWidth = ({ foldMark = 0, markOnly }: CrumbSize) => markOnly + foldMark
/** A part that is not folded, less its name. */
const aroundName = ({ foldMark, gap, markOnly }: CrumbSize) => markOnly + (foldMark === undefined ? gap : 0)

const sum = (numbers: readonly number[]) => numbers.reduce((total, one) => total + one, 0)

/** The widths that names get of the free pixels: the longest give up theirs first, down to their floors. Nothing if those are too much. */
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

/** Which of `count` parts fold, stage by stage. What the person looks for stands at the end and near it. */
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
  // Marks alone tell nothing: the last name has the line, and what stands before it is clipped.
  const rest = room.width - room.reserve - aroundName(sizes[last])
  return sizes.map((size, index) => {
    if (index === last) return shownAt(size.name, Math.max(rest, floorOf(size)))
    return folded.has(index) ? FOLDED : shownAt(size.name, floorOf(size))
  })
}

const shownAt = (name: number, width: number): CrumbFit => (width < name ? { kind: 'cut', width } : WHOLE)

const shownName = (fit: CrumbFit, size: CrumbSize) => (fit.kind === 'cut' ? fit.width : size.name)

/** How wide a trail is with these fits: wider than its room where even the shortest is too much. */
export function trailWidth(fits: readonly CrumbFit[], sizes: readonly CrumbSize[], { reserve, separator }: TrailRoom): number {
  const parts = fits.map((fit, index) =>
    fit.kind === 'folded' ? foldedWidth(sizes[index]) : aroundName(sizes[index]) + shownName(fit, sizes[index]),
  )
  return reserve + Math.max(0, fits.length - 1) * separator + sum(parts)
}

/** The fits while a part shows its whole name. The last part gives up the room, so that nothing moves under the pointer. */
export function fitPointed(fits: readonly CrumbFit[], sizes: readonly CrumbSize[], pointed: number, room: TrailRoom): readonly CrumbFit[] {
  const last = fits.length - 1
  if (pointed < 0 || pointed >= last) return fits
  // A folded part keeps its mark, which is under the pointer.
  const { gap, name } = sizes[pointed]
  const growth = fits[pointed].kind === 'folded' ? gap + name : name - shownName(fits[pointed], sizes[pointed])
  const shown = shownName(fits[last], sizes[last])
  const overflow = Math.max(0, trailWidth(fits, sizes, room) + growth - room.width)
  const width = Math.max(shown - overflow, Math.min(sizes[last].name, room.floor))
  return width < shown ? fits.with(last, { kind: 'cut', width }) : fits
}
