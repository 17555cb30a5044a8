import { haveSameItems } from '@tesselwick/shared/have-same-items.ts'
import { pathParent } from './listing-index.ts'

/** The selected rows of a listing: none, one, or several with one that leads. */
export type ListingSelection = {
  /** The row from which the arrow keys continue. Null if nothing is selected. */
  lead: string | null
  several: {
    /** Where extending with Shift starts. */
    anchor: string
    /** In the order in which they were selected. */
    paths: readonly string[]
    /** The rows that the last extension with Shift has selected, starting at the anchor. */
    range: readonly string[]
  } | null
}

export const NOTHING_SELECTED: ListingSelection = { lead: null, several: null }
export const selectOnly = (path: string | null): ListingSelection => (path === null ? NOTHING_SELECTED : { lead: path, several: null })

export const selectedPathsOf = ({ lead, several }: ListingSelection): readonly string[] => several?.paths ?? (lead === null ? [] : [lead])

/** Normalizes a selection: `several` needs at least two rows, and the leading row must be one of them. */
export function normalizeSelection(selection: ListingSelection): ListingSelection {
  const { lead, several } = selection
  if (!several) return selection
  if (several.paths.length < 2) return selectOnly(several.paths[0] ?? null)
  return lead !== null && several.paths.includes(lead) ? selection : { ...selection, lead: several.paths.at(-1)! }
}

export function sameSelection(left: ListingSelection, right: ListingSelection): boolean {
  if (left.lead !== right.lead) return false
  if (left.several === right.several) return true
  if (!left.several || !right.several) return false
  const { anchor, paths, range } = left.several
  return anchor === right.several.anchor && haveSameItems(paths, right.several.paths) && haveSameItems(range, right.several.range)
}

/** The same selection after some rows got other paths. Those without one are no longer selected. */
export function selectionAfter({ lead, several }: ListingSelection, pathAfter: (path: string) => string | null): ListingSelection {
  const after = (paths: readonly string[]) => paths.flatMap((path) => pathAfter(path) ?? [])
  const next = lead === null ? null : pathAfter(lead)
  if (!several) return selectOnly(next)
  const [paths, range] = [after(several.paths), after(several.range)]
  const anchor = pathAfter(several.anchor) ?? range[0] ?? paths[paths.length - 1]
  return normalizeSelection({ lead: next ?? (lead === several.anchor ? anchor : null), several: { anchor, paths, range } })
}

/** Selects exactly these rows. The leading row stays the same if it is among them. */
export function selectExactly(current: ListingSelection, paths: readonly string[], leadOn?: string): ListingSelection {
  if (!paths.length) return NOTHING_SELECTED
  const lead = leadOn ?? (current.lead !== null && paths.includes(current.lead) ? current.lead : paths[0])
  return { lead, several: paths.length > 1 ? { anchor: paths[0], paths, range: paths } : null }
}

/** Handles a click with the command key. */
export function toggleSelected(current: ListingSelection, path: string): ListingSelection {
  const before = selectedPathsOf(current)
  const paths = before.includes(path) ? before.filter((one) => one !== path) : [...before, path]
  const lead = paths.at(-1)
  if (lead === undefined) return NOTHING_SELECTED
  return { lead, several: paths.length > 1 ? { anchor: lead, paths, range: [lead] } : null }
}

/**
 * Handles a click or an arrow key with Shift. `order` is the order of the rows on screen. The new range replaces the previous one from the
 * same anchor.
 */
export function extendSelected(current: ListingSelection, path: string, order: readonly string[]): ListingSelection {
  const { lead, several } = normalizeSelection(current)
  const anchor = several?.anchor ?? lead
  const [from, to] = [anchor === null ? -1 : order.indexOf(anchor), order.indexOf(path)]
  if (anchor === null || from < 0 || to < 0) return selectOnly(path)
  const range = from <= to ? order.slice(from, to + 1) : order.slice(to, from + 1).toReversed()
  const spanned = new Set([...(several?.range ?? [anchor]), ...range])
  const paths = [...selectedPathsOf({ lead, several }).filter((one) => !spanned.has(one)), ...range]
  return { lead: path, several: paths.length > 1 ? { anchor, paths, range } : null }
}

/** The selection while a box is dragged over the rows. `base` is the selection at the start of the drag. */
export function marqueeSelection(base: ListingSelection, touched: readonly string[], mode: 'extend' | 'toggle' | null): ListingSelection {
  if (mode === null) return touched.length ? selectExactly(base, touched) : base
  const [before, isTouched] = [selectedPathsOf(base), new Set(touched)]
  const isSelected = new Set(before)
  const kept = mode === 'extend' ? before : before.filter((path) => !isTouched.has(path))
  return selectExactly(base, [...kept, ...touched.filter((path) => !isSelected.has(path))])
}

/**
 * The row to select after others are removed: the next one in their folder, or else the one before. After a file, that is a file, because
 * whoever then presses Delete once more doesn't mean a folder. Null if there is none.
 */
export function rowAfterRemoving(order: readonly string[], removed: readonly string[]): string | null {
  const gone = new Set(removed)
  const last = order.findLastIndex((path) => gone.has(path))
  if (last < 0) return null
  const isFolder = (path: string) => path.endsWith('/')
  const folder = pathParent(order[last])
  const mayBeFolder = removed.every(isFolder)
  const isNext = (path: string) => !gone.has(path) && pathParent(path) === folder && (mayBeFolder || !isFolder(path))
  return order.slice(last + 1).find(isNext) ?? order.slice(0, last).findLast(isNext) ?? null
}

/** Leaves out entries inside a selected folder, because an action on the folder includes them. */
export function outermost<Entry extends { path: string }>(entries: readonly Entry[]): readonly Entry[] {
  const folders = new Set(entries.flatMap(({ path }) => (path.endsWith('/') ? [path] : [])))
  if (!folders.size) return entries
  const isInside = ({ path }: Entry) => {
    for (let at = path.lastIndexOf('/', path.length - 2); at > 0; at = path.lastIndexOf('/', at - 1)) {
      if (folders.has(path.slice(0, at + 1))) return true
    }
    return false
  }
  return entries.filter((entry) => !isInside(entry))
}
