import { expect, test } from 'vitest'
import { largestDrawableSize, frontmostClaim, parkedSize, parkedStyles, shownStyles, type SlotClaim } from './layout.ts'

const claim = (given: Partial<SlotClaim> = {}): SlotClaim => ({
  layer: 0,
  since: 0,
  bounds: { x: 10, y: 20, width: 1000, height: 700 },
  ...given,
})

test('the highest surface shows a page, and of two on the same layer the later one', () => {
  const claims: [string, SlotClaim][] = [
    ['pane', claim({ since: 1 })],
    ['look', claim({ layer: 1 })],
    ['later', claim({ since: 2 })],
  ]
  const without = (name: string) => frontmostClaim(claims.filter(([owner]) => owner !== name))?.[0]
  expect([frontmostClaim(claims)?.[0], without('look'), frontmostClaim([])]).toEqual(['look', 'later', undefined])
})

test.each([
  ['one radius', '8px', '0px 0px 8px 8px'],
  ['two', '8px  4px', '0px 0px 4px 8px'],
  ['none', undefined, '0px 0px 0px 0px'],
])('the lower corners of a page with %s', (_what, bottomRadius, borderRadius) => {
  expect(shownStyles(claim({ bottomRadius })).container.borderRadius).toBe(borderRadius)
})

test('a page with its own size is centred, and shrinks to fit its surface', () => {
  const at = (width: number, height: number) => shownStyles(claim({ renderedSize: { width, height } })).element
  expect(at(800, 600)).toMatchObject({ left: '100px', top: '50px', width: '800px', scale: '1' })
  expect(at(2000, 700)).toMatchObject({ left: '0px', top: '175px', width: '2000px', scale: '0.5' })
})

test('a hidden page is shrunk into the window, and not larger than that can draw', () => {
  const window = { width: 800, height: 600 }
  const budget = largestDrawableSize(window)
  expect([parkedSize({ width: 9000, height: 600 }, budget), parkedSize(undefined, budget)]).toEqual([
    { width: 2000, height: 600 },
    { width: 1280, height: 800 },
  ])
  const { container, element } = parkedStyles({ width: 1600, height: 900 }, false, window)
  expect([container, element]).toMatchObject([
    { width: '1px', height: '1px' },
    { width: '1600px', height: '900px', scale: '0.5' },
  ])
})
