/*
 * Pins down how a trail of parts shrinks to a given width, using plain numbers and no rendering.
 * The helpers that share widths and choose fold stages are checked first, then the whole fit. Its
 * results are passed on to the pointer and overflow calculations, so those are tested on fits that
 * really occur.
 */
import { expect, test } from 'vitest'
import { fitPointed, fitTrail, foldStages, hiddenWidth, shareWidths, type CrumbFit } from './fit-trail.ts'

test.each([
  ['all fit', [50, 80], [], 130, [50, 80]],
  ['the longest gives way first', [50, 200, 30], [], 180, [50, 100, 30]],
  ['two that are too long end alike', [300, 30, 200], [], 230, [100, 30, 100]],
  ['none goes below its floor', [300, 60, 200], [52, 52, 52], 156, [52, 52, 52]],
  ['the floors are too much', [300, 60, 200], [52, 52, 52], 155, undefined],
])('names share their space: %s', (_, names, floors, free, widths) => {
  // The halving search stops just below the exact cap, so widths are rounded before comparing.
  expect(shareWidths(names, floors, free)?.map(Math.round)).toEqual(widths)
})

test('the first parts fold after those in the middle, and the last never does', () => {
  expect(foldStages(5)).toEqual([[], [1, 2], [0, 1, 2], [0, 1, 2, 3]])
  expect([1, 2, 3, 4].map(foldStages)).toEqual([[[]], [[], [0]], [[], [0], [0, 1]], [[], [1], [0, 1], [0, 1, 2]]])
})

/** An icon of 14, a gap of 4, and a name of 100. */
const part = { name: 100, gap: 4, markOnly: 14 }
/**
 * Five whole parts need 5 × 118 + 4 × 10 = 630 pixels.
 */
const room = { floor: 52, reserve: 0, separator: 10 }
const words = (fits: readonly CrumbFit[]) => fits.map((fit) => (fit.kind === 'cut' ? Math.round(fit.width) : fit.kind)).join(' ')
const five = Array.from({ length: 5 }, () => part)

// At 590, the 40 missing pixels are split among the first four names, giving 90 each. At 437,
// those names would fall below 52, so the middle parts fold.
test.each([
  [630, 'whole whole whole whole whole', 'whole whole whole whole whole'],
  [590, '90 90 90 90 whole', '90 90 90 90 90'],
  [438, '52 52 52 52 whole', '52 52 52 52 52'],
  [437, 'whole folded folded whole whole', 'whole folded folded whole 52'],
  [390, '84 folded folded 84 whole', '84 folded folded 84 52'],
  [300, 'folded folded folded 82 whole', 'folded folded folded 82 52'],
  [250, 'folded folded folded folded whole', 'folded folded folded folded 52'],
  [200, 'folded folded folded folded whole', 'folded folded folded folded 52'],
  [90, 'folded folded folded folded 72', 'folded folded folded folded 52'],
])('five parts in %i pixels: %s, and while the pointer is on the second, only the last shrinks', (width, fits, pointed) => {
  const fitted = fitTrail(five, { ...room, hasMark: five.map(() => true), width })
  expect(words(fitted)).toBe(fits)
  expect(words(fitPointed(fitted, five, 1, { ...room, width }))).toBe(pointed)
  // Pointing at the last part must return the same array, not an equal copy.
  expect(fitPointed(fitted, five, 4, { ...room, width })).toBe(fitted)
})

test('a part without an icon never folds, and neither does a single one', () => {
  expect(words(fitTrail([part, part, part, part], { ...room, hasMark: [true, false, true, true], width: 200 }))).toBe(
    'folded 52 folded whole',
  )
  // The icon and gap take 18 of the 80 pixels, leaving 62.
  expect(words(fitTrail([part], { ...room, hasMark: [true], width: 80 }))).toBe('62')
})

// At 150, the shortest form needs 214. The 64 pixels of overflow round up to three folded parts of
// 24 each, so 72.
test.each([
  [590, 0],
  [214, 0],
  [200, 24],
  [150, 72],
  [90, 96],
])('in %i pixels, the first parts leave %i to the others, and icons are never cut', (width, hidden) => {
  expect(hiddenWidth(fitTrail(five, { ...room, hasMark: five.map(() => true), width }), five, { ...room, width })).toBe(hidden)
})
