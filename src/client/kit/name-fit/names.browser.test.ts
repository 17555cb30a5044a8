/*
 * Opens scenes in a real browser, changes them through functions that the scenes put on `window`,
 * and reads the drawn names back from the page. The fitting tests set a room, wait until the names
 * have settled in it, and compare the width of each text with that of its line. The others count
 * layouts, check the pieces of a shortened name, and show a name that was first drawn hidden.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

type Room = { width: number; zoom: number }
const giveRoom = (page: Page, room: Room) =>
  page.evaluate(async (wanted) => {
    ;(window as unknown as { setRoom: (room: Room) => void }).setRoom(wanted)
    // Resize observers run after a frame's animation callbacks, so the first callback is too early
    // to see their effect. By the second one, the names have been fitted to the new width.
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  }, room)

/** For each drawn name: by how much its text exceeds its line, and how much space is left. */
const drawnNames = (page: Page) =>
  page.evaluate(() =>
    Array.from(document.querySelectorAll<HTMLElement>('[data-name]'), (room) => {
      const box = room.querySelector<HTMLElement>('[data-text]')!
      // A whole name's line has `data-fit-line` and a shortened one has `aria-hidden`. The full
      // copy for screen readers has neither, so it isn't measured.
      const lines = Array.from(box.querySelectorAll<HTMLElement>('[data-fit-line], [aria-hidden=true]'))
      const range = document.createRange()
      const widths = lines.map((line) => {
        range.selectNodeContents(line)
        return { line: line.getBoundingClientRect().width, text: range.getBoundingClientRect().width }
      })
      return {
        name: box.dataset.text!,
        lines: lines.map(({ textContent }) => textContent),
        clipped: Math.max(...widths.map(({ line, text }) => text - line)),
        spare: room.getBoundingClientRect().width - Math.max(...widths.map(({ text }) => text)),
      }
    }),
  )

const ROOMS = [1, 1.5].flatMap((zoom) => [62, 75.5, 108, 240.3, 420].map((width) => ({ width, zoom })))

test.each(['Rows', 'Tiles'])('%s of 300 names fit at every width and zoom, to the last letter', async (scene) => {
  const page = await openScene(import.meta.url, scene)
  for (const room of ROOMS) {
    await giveRoom(page, room)
    const names = await drawnNames(page)
    expect(names).toHaveLength(300)
    // Layouts round to fractions of a pixel, which is less than the space beside any letter.
    expect(names.filter(({ clipped }) => clipped > 0.4)).toEqual([])
    // A shortened name doesn't lose more than necessary: the free space is less than two of the widest letters.
    const cut = names.filter(({ lines, name }) => lines.length === 1 && lines[0] !== name)
    // These widths are measured on screen and grow with the zoom, so the limit does too: 40 pixels
    // at zoom 1, 60 at 1.5.
    expect(cut.filter(({ spare }) => spare > 40 * room.zoom)).toEqual([])
  }
})

test('names are measured together, not with a layout for each', async () => {
  const page = await openScene(import.meta.url, 'Rows')
  const devTools = await page.context().newCDPSession(page)
  await devTools.send('Performance.enable')
  const layouts = async () => (await devTools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'LayoutCount')!.value
  const before = await layouts()
  for (const width of [90, 130, 170]) await giveRoom(page, { width, zoom: 1 })
  // The metric is a running total, so only the difference counts. With a layout for each of the
  // 300 names, three widths would take about 900.
  expect((await layouts()) - before).toBeLessThan(20)
})

test('a shortened name keeps its icons in place and can be read completely', async () => {
  const page = await openScene(import.meta.url, 'Marked')
  const marks = () =>
    page.locator('[aria-hidden=true] mark').evaluateAll((all) => all.map((mark) => [mark.dataset.start, mark.textContent]))
  const name = 'Practice track, second alto.mp3'
  const [[, head], [start, tail]] = await marks()
  // `data-start` is a position in the whole name, so slicing there must give exactly the piece
  // after the ellipsis.
  expect([name.startsWith(head!), name.slice(Number(start))]).toEqual([true, tail])
  expect(await page.locator('.sr-only').textContent()).toBe(name)
  await page.evaluate(() => (window as unknown as { setText: (text: string) => void }).setText('Minutes.md'))
  expect(await page.locator('[data-fit-line]').textContent()).toBe('Minutes.md')
  expect(await page.locator('.sr-only').count()).toBe(0)
})

test('a name that was drawn while hidden fits once it is shown', async () => {
  const page = await openScene(import.meta.url, 'Hidden')
  // This update isn't flushed, and the name is fitted only once its line has a width, so the
  // expectation polls.
  await page.evaluate(() => (window as unknown as { show: () => void }).show())
  await expect.poll(() => page.locator('[data-text] > [aria-hidden=true]').textContent()).toMatch(/^Practi.*….*\.mp3$/)
})
