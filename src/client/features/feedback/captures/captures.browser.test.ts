/*
 * Checks in a browser that element positions, exported edits and the stamp come out as expected.
 * The scene puts its functions on `window`. The test calls them inside the page and compares the
 * sizes, colours and labels that they return.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'
import type { CaptureMeta } from '../../../../shared/captures.ts'

const RED = '239 68 68'

test('a capture knows where its elements are, and can be cropped, marked, blurred and labelled exactly', async () => {
  const page = await openScene(import.meta.url, 'Elements')
  const elements = await page.evaluate(() => window.capturing.elementsOnScreen())
  expect(elements.slice(elements.findIndex(({ label }) => label.startsWith('main')))).toEqual([
    { h: 100, label: 'main: Spring tour out of sightThe thumbnail', w: 150, x: 0, y: 20 },
    { h: 40, label: 'x'.repeat(80), w: 40, x: 10, y: 20 },
  ])

  const rect = { h: 100, w: 200, x: 100, y: 100 }
  const blur = { kind: 'blur' as const, rect }
  const arrow = { kind: 'arrow' as const, from: { x: 120, y: 150 }, to: { x: 280, y: 150 } }
  // The places count from the corner of the crop, at 100, 100 in the picture. So 100, 50 is the
  // middle of the arrow, at 200, 150.
  const edited = await page.evaluate(([edit, places]) => window.capturing.edited(edit, places), [
    { crop: rect, marks: [arrow, blur, { kind: 'box' as const, rect }] },
    [
      [0, 50],
      [100, 50],
      [50, 20],
      [52, 20],
    ] as [number, number][],
  ] as const)
  // The box starts in the corner, the arrow stays sharp, and no stripes are left.
  expect(edited.slice(0, 4)).toEqual([200, 100, RED, RED])
  // These two places are in a white and a black stripe, so a middle grey in both shows that the
  // blur mixed them.
  for (const grey of edited.slice(4)) expect(Number(String(grey).split(' ')[0])).toSatisfy((red: number) => red > 90 && red < 165)

  const meta = {
    build: { env: 'development', name: 'rail', commit: 'abc123', version: '1.2.0' },
    chatTitle: 'Tour',
    screen: 'Chat',
    takenAt: 0,
  } as unknown as CaptureMeta
  // The place is in the bottom row of the unstamped picture. With `meta`, the height grows by 28
  // pixels.
  const stamped = (given?: CaptureMeta) => page.evaluate((of) => window.capturing.stamped(of, [[2, 399]]), given)
  expect([await stamped(meta), await stamped()]).toEqual([
    [600, 428, expect.any(String)],
    [600, 400, expect.any(String)],
  ])
  // Time 0 is still in 1969 west of Greenwich, so both years pass.
  const lines = await page.evaluate((of) => [true, false].map((wide) => window.capturing.stampLine(of, wide)), meta)
  expect(lines).toEqual([
    expect.stringMatching(/^Tesselwick 1\.2\.0 dev · rail abc123 · Chat “Tour” · .*19(70|69)/),
    '1.2.0 dev · rail abc123',
  ])
})
