/*
 * Checks in a real browser what depends on real fonts and layout: that no visible name of the
 * trail is clipped, and that pointing at a part leaves the start of that part and of the one
 * before it in place. Each round sets a width and a zoom through `giveRoom`, reads the drawn parts
 * with `partsOf`, hovers the second part and then moves the pointer away. All rounds share one
 * page, so each must leave the trail as it found it.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

const giveRoom = (page: Page, width: number, zoom: number) =>
  page.evaluate(
    async (room) => {
      ;(window as unknown as { setRoom: (room: unknown) => void }).setRoom(room)
      // A resize observer reports after a frame's animation callbacks, so the first callback would
      // still read the old layout.
      await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
    },
    { width, zoom },
  )

/** Where each part begins, its full and its visible text, and by how much its name exceeds its space. */
const partsOf = (page: Page) =>
  page.locator('[data-part]').evaluateAll((parts) =>
    parts.map((part) => {
      const name = part.querySelector('.whitespace-pre')!
      // The name's own box ends where it clips, so only a range around the text shows how far the
      // letters really reach.
      const range = document.createRange()
      range.selectNodeContents(name)
      const end = part.closest('[data-room]')!.getBoundingClientRect().right
      const { right } = range.getBoundingClientRect()
      return {
        clipped: name.textContent ? right - Math.min(end, name.getBoundingClientRect().right) : 0,
        read: part.querySelector('.sr-only')?.textContent ?? name.textContent,
        seen: name.textContent,
        start: part.querySelector('button')!.getBoundingClientRect().left,
      }
    }),
  )

test('a trail fits every width to the last letter, and pointing at a part does not move those before it', async () => {
  const page = await openScene(import.meta.url, 'Trail', { reducedMotion: true })
  for (const zoom of [1, 1.5])
    for (const width of [720, 560, 480, 380, 300, 220, 160]) {
      await giveRoom(page, width, zoom)
      const before = await partsOf(page)
      expect(before.filter(({ clipped }) => clipped > 0.4)).toEqual([])
      expect(before.map(({ read }) => read)).toEqual([
        'maren',
        'Documents',
        'Choir of the old town',
        'Tour 2027, Ghent and Bruges',
        'Letters to parents and neighbours',
      ])
      // The name of the current place is shortened last, except that its parent always keeps a few letters.
      const [place, , ...above] = before.toReversed()
      // If the last name is whole, nothing is asked of the others. If it is cut, all parts above
      // the parent, which the gap in the pattern skips, must show no text.
      expect(place.seen === place.read ? [] : above.filter(({ seen }) => seen)).toEqual([])
      // The parts before the last name shrink first.
      if (before[1].start < (await page.locator('[data-room]').boundingBox())!.x) continue
      // A second part that starts left of the room is hidden and can't be hovered, so those widths
      // end above.
      const second = page.locator('[data-part]').nth(1)
      await second.hover()
      await expect.poll(async () => (await partsOf(page))[1].seen).toBe('Documents')
      const pointed = await partsOf(page)
      expect(pointed[1].clipped).toBeLessThan(0.4)
      expect(pointed.slice(0, 2).map(({ start }) => start)).toEqual(before.slice(0, 2).map(({ start }) => start))
      await page.mouse.move(600, 700)
      await expect.poll(async () => partsOf(page)).toEqual(before)
    }
})
