import type { PdfPageGeometry } from '@embedpdf/models'
import { expect, test } from 'vitest'
import { lettersBetween, placeAt } from './text-place.ts'

const LETTER = 10
/** Letters of the same width on each line, with line breaks between the lines as the framework notes them. */
function pageOf(...lines: string[]): PdfPageGeometry {
  let charStart = 0
  const runs = lines.flatMap((line, row) => {
    const y = row * 20
    const glyphs = Array.from(line, (_, index) => ({ flags: 0, height: 12, width: LETTER, x: index * LETTER, y }))
    const text = { charStart, fontSize: 12, glyphs, rect: { height: 12, width: line.length * LETTER, x: 0, y } }
    const unseen = { flags: 2, height: 0, width: 0, x: 0, y: 0 }
    const end = { charStart: charStart + line.length, fontSize: 1, glyphs: [unseen, unseen], rect: { height: 0, width: 0, x: 0, y: 0 } }
    charStart += line.length + 2
    return [text, end]
  })
  return { runs }
}

const geometry = { 0: pageOf('one', 'two'), 1: pageOf('three') }
const written = ['one\r\ntwo\r\n', 'three\r\n']

const FIRST_LINE = 6
const SECOND_LINE = 26
type End = [page: 0 | 1, x: number, y: number]

test.each<[string, End, End, string]>([
  ['in the left half of a letter', [0, 0, FIRST_LINE], [0, 14, FIRST_LINE], 'o'],
  ['in the right half of a letter', [0, 0, FIRST_LINE], [0, 16, FIRST_LINE], 'on'],
  ['at the beginning of the next line', [0, 0, FIRST_LINE], [0, 0, SECOND_LINE], 'one'],
  ['at the end of the line before', [0, 20, SECOND_LINE], [0, 30, FIRST_LINE], 'tw'],
  ['on the next page, from the end of a page', [0, 30, SECOND_LINE], [1, 30, FIRST_LINE], 'thr'],
  ['at the beginning of the next page', [0, 10, SECOND_LINE], [1, 0, FIRST_LINE], 'wo'],
  ['where it began', [0, 14, FIRST_LINE], [0, 9, FIRST_LINE], ''],
])('a selection that ends %s has the letters between both places', (_name, from, to, text) => {
  const [one, other] = [from, to].map(([page, x, y]) => placeAt(page, geometry[page], { x, y })!)
  const range = lettersBetween(geometry, one!, other!)
  const read = range && written[range.start.page]!.slice(range.start.index, range.end.index + 1).trimEnd()
  expect(read ?? '').toBe(text)
})

test('a selection that ends beside a line has its full stop, however low and narrow that is', () => {
  const [line, ...rest] = pageOf('one.').runs
  const glyphs = line!.glyphs.map((glyph, index) => ({ ...glyph, ...(index < 3 ? { height: 7, y: 5 } : { height: 2, width: 2, y: 10 }) }))
  const runs = [{ ...line!, glyphs, rect: { ...line!.rect, width: 32 } }, ...rest]
  expect(placeAt(0, { runs }, { x: 32, y: FIRST_LINE })).toEqual({ page: 0, index: 4 })
})
