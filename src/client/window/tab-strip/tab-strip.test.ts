import { expect, test } from 'vitest'
import { isOffRow, PULL_PX, SWEEP_PX } from './off-row.ts'
import { GAP, NAME_FITS, stripLayout, type StripLayout } from './strip-layout.ts'

test.each<[string, [number, number, number?], Partial<StripLayout>]>([
  ['no room', [0, 4], { density: 'full', visibleCount: 4 }],
  ['room for every name', [10 * (NAME_FITS + GAP), 10], { density: 'full', selectedDensity: 'full', visibleCount: 10 }],
  ['one pixel less', [10 * (NAME_FITS + GAP) - 3, 10], { density: 'closable', selectedDensity: 'full', fixedIsNamed: false }],
  ['marks beside one name', [400, 8], { density: 'mark', selectedDensity: 'full', visibleCount: 8 }],
  ['two tabs in 72 px with the gap', [70, 2], { visibleCount: 2, density: 'mark', selectedDensity: 'mark' }],
  ['and in less', [69, 2], { visibleCount: 1, density: 'closable', selectedDensity: 'closable' }],
  ['marks that just fit', [7 * 34 + 6 * 2, 7], { visibleCount: 7, selectedDensity: 'mark' }],
  ['a pixel less for them', [7 * 34 + 6 * 2 - 1, 7], { visibleCount: 6 }],
  ['no room beside fixed tabs', [100, 5, 4], { visibleCount: 1 }],
])('a strip with %s', (_, [room, count, fixed], layout) => {
  expect(stripLayout(room, count, fixed)).toMatchObject(layout)
})

const strip = { top: 6, bottom: 34 }
test.each([
  [
    '17 px left of the window',
    [
      { x: 50, y: 20 },
      { x: -17, y: 20 },
    ],
    false,
    true,
  ],
  [
    'along the row and a little below',
    [
      { x: 50, y: 20 },
      { x: 200, y: 34 + PULL_PX + 5 },
    ],
    false,
    false,
  ],
  [
    'the same, once off',
    [
      { x: 50, y: 20 },
      { x: 200, y: 34 + PULL_PX + 5 },
    ],
    true,
    true,
  ],
  [
    'steeply away',
    [
      { x: 50, y: 20 },
      { x: 60, y: 34 + PULL_PX },
    ],
    false,
    true,
  ],
  [
    'far away, however it went',
    [
      { x: 50, y: 20 },
      { x: 900, y: 34 + SWEEP_PX },
    ],
    false,
    true,
  ],
  [
    'back on the row',
    [
      { x: 50, y: 20 },
      { x: 300, y: 30 },
    ],
    true,
    false,
  ],
  ['no point yet', [], true, true],
])('a tab dragged %s', (_, path, wasOff, isOff) => {
  expect(isOffRow({ path, strip, wasOff, windowWidth: 1000 })).toBe(isOff)
})
