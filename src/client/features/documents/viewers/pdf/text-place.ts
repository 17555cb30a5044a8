import type { PdfPageGeometry, Position } from '@embedpdf/models'
import { glyphAt, type SelectionRangeX } from '@embedpdf/plugin-selection'
import { axesOf, isSeen } from './point-in-line.ts'

/** A place between two letters of a document: before the letter with this index. */
export type TextPlace = { page: number; index: number }

/** The place between two letters that is nearest to a point on a page. */
export function placeAt(page: number, geometry: PdfPageGeometry, point: Position): TextPlace | undefined {
  const index = letterAt(geometry, point)
  const run = geometry.runs.find(({ charStart, glyphs }) => index >= charStart && index < charStart + glyphs.length)
  const letter = run?.glyphs[index - run.charStart]
  if (!letter) return undefined
  const { along, length } = axesOf(run)
  const isBackward = (run.glyphs.findLast(isSeen) ?? letter)[along] < (run.glyphs.find(isSeen) ?? letter)[along]
  const isAfter = point[along] > letter[along] + letter[length] / 2 !== isBackward
  return { page, index: isAfter ? index + 1 : index }
}

/** The letter at a point. In a line, it only matters where along the line that is, or a full stop would lose to the letter before it. */
function letterAt(geometry: PdfPageGeometry, point: Position): number {
  const run = geometry.runs.find(({ rect }) => isWithin(point.x, rect.x, rect.width) && isWithin(point.y, rect.y, rect.height))
  if (!run) return glyphAt(geometry, point)
  const { along, length } = axesOf(run)
  const distances = run.glyphs.map((glyph) => (isSeen(glyph) ? Math.abs(glyph[along] + glyph[length] / 2 - point[along]) : Infinity))
  return run.charStart + distances.indexOf(Math.min(...distances))
}
const isWithin = (at: number, start: number, size: number) => size > 0 && at >= start && at <= start + size

/** The letters between two places, in either order, without the line breaks at their ends. The framework counts both ends in. */
export function lettersBetween(
  geometry: Readonly<Record<number, PdfPageGeometry>>,
  one: TextPlace,
  other: TextPlace,
): SelectionRangeX | null {
  const [from, to] = isBefore(other, one) ? [other, one] : [one, other]
  const first = lettersOf(geometry[from.page]).find((index) => index >= from.index)
  const last = lettersOf(geometry[to.page]).findLast((index) => index < to.index)
  const start = first === undefined ? { page: from.page + 1, index: 0 } : { page: from.page, index: first }
  // The framework shortens this to the last letter of the page.
  const end = last === undefined ? { page: to.page - 1, index: Number.MAX_SAFE_INTEGER } : { page: to.page, index: last }
  return isBefore(end, start) ? null : { start, end }
}

const isBefore = (one: TextPlace, other: TextPlace) => one.page < other.page || (one.page === other.page && one.index < other.index)

const lettersOf = (page: PdfPageGeometry | undefined) =>
  (page?.runs ?? []).flatMap(({ charStart, glyphs }) => glyphs.flatMap((glyph, index) => (isSeen(glyph) ? [charStart + index] : [])))
