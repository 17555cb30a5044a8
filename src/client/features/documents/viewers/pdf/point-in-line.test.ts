import { expect, test } from 'vitest'
import { pointInLine } from './point-in-line.ts'

const run = (x: number, y: number, width: number) => ({ glyphs: [], rect: { height: 10, width, x, y } })
/** A long line above a short one, whose last word is bold, beside another column. */
const runs = [run(0, 0, 200), run(0, 14, 40), run(42, 14, 20), run(300, 14, 100)]
const letter = (y: number) => ({ flags: 0, height: 10, width: 12, x: 500, y })
const upward = { glyphs: [letter(90), letter(80), letter(70)], rect: { height: 30, width: 12, x: 500, y: 70 } }

test.each([
  ['in a line', { x: 30, y: 17 }, { x: 30, y: 19 }],
  ['past the end of the short line, below the long one', { x: 150, y: 15 }, { x: 62, y: 19 }],
  ['before a line', { x: -9, y: 4 }, { x: 0, y: 5 }],
  ['just below a line', { x: 20, y: 27 }, { x: 20, y: 19 }],
  ['in the other column', { x: 290, y: 20 }, { x: 300, y: 19 }],
  ['beside a line that runs up the page', { x: 514, y: 84 }, { x: 506, y: 84 }],
  ['far below the text', { x: 20, y: 90 }, { x: 20, y: 90 }],
])('a point %s belongs to that place', (_name, point, place) => {
  expect(pointInLine([...runs, upward], point)).toEqual(place)
})
