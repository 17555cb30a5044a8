/*
 * Runs the listing's views in a browser and checks what is really laid out, selected and announced
 * there. Each test opens a scene by name, sets the view, size or grouping through `window.look`,
 * and then acts by mouse and keyboard or through other hooks on `window`. Rows are found by the
 * path in `data-file-system-item`, in which folders end in a slash. Steps in a test build on each
 * other: the selection and open folders left by one are where the next begins, so their order
 * matters.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../../tests/browser/open-scene.ts'
import type { ListingView } from '../contracts.ts'

const VIEWS: ListingView[] = ['icons', 'list', 'table', 'columns', 'gallery']
const open = async (scene: string, view: ListingView) => {
  const page = await openScene(import.meta.url, scene)
  await page.evaluate((wanted) => window.look({ view: wanted }), view)
  return page
}
const item = (page: Page, path: string) => page.locator(`[data-file-system-item="${path}"]`)
/**
 * Reads the document, so it lists only rows that are drawn, in document order. A selected entry
 * without a row at that moment is not in the result.
 */
const selected = (page: Page) =>
  page
    .locator('[data-file-system-item][aria-selected=true]')
    .evaluateAll((rows) => rows.map((row) => row.getAttribute('data-file-system-item')))

test('no name is clipped in any view, at any width and zoom', async () => {
  const page = await openScene(import.meta.url, 'Tour')
  const clipped = await page.evaluate(async (views) => {
    const found: string[] = []
    for (const view of views) {
      for (const [width, zoom] of [
        [230, 1],
        [301, 1.5],
        [555, 1],
        [420, 0.9],
        [700, 1.5],
      ]) {
        window.look({ view, width, zoom })
        // Lets a frame begin before measuring, so that the new view and size can be rendered
        // first.
        await new Promise((resolve) => requestAnimationFrame(resolve))
        const lines = document.querySelectorAll('[data-file-system-name] .whitespace-pre')
        // Without this, a view that draws no names at all would pass, as there would be nothing to
        // measure.
        if (!lines.length && view !== 'gallery') found.push(`no names in ${view} at ${width}`)
        for (const line of lines) {
          // A range measures the text itself, even where its element is narrower. Text that ends
          // at 210 in an element ending at 205 is over by 5.
          const range = document.createRange()
          range.selectNodeContents(line)
          const over = range.getBoundingClientRect().right - line.getBoundingClientRect().right
          // The tolerance grows with the zoom: 0.6 pixels at 1, and 0.9 at 1.5.
          if (over > 0.6 * zoom) found.push(`${line.textContent} in ${view} by ${over} at ${width}, ${zoom}`)
        }
      }
    }
    return found
  }, VIEWS)
  // Comparing with an empty list makes a failure print each clipped name with its view, width and
  // zoom.
  expect(clipped).toEqual([])
})

test('20,000 files can be scrolled in each view with few of them drawn, and each frame is complete', async () => {
  const page = await openScene(import.meta.url, 'Many')
  for (const view of VIEWS) {
    await page.evaluate((wanted) => window.look({ view: wanted }), view)
    const seen = await page.evaluate(async (isAcross) => {
      const rows = () => Array.from(document.querySelectorAll<HTMLElement>('[data-file-system-item]'))
      let scrolled: HTMLElement | null = rows()[0]
      const isScrolled = ({ clientHeight, clientWidth, scrollHeight, scrollWidth }: HTMLElement) =>
        (isAcross ? scrollWidth - clientWidth : scrollHeight - clientHeight) > 5000
      // Climbs from the first row to the nearest ancestor that has over 5000 pixels to scroll and
      // doesn't let its content overflow visibly. This finds the scrolling element in each view
      // without knowing its markup.
      while (scrolled && !(isScrolled(scrolled) && getComputedStyle(scrolled).overflowX !== 'visible')) scrolled = scrolled.parentElement
      // A string can't equal the object expected below, so the test fails with this reason.
      if (!scrolled) return 'nothing scrolls'
      const box = scrolled.getBoundingClientRect()
      let [missing, most] = [0, 0]
      // Eleven positions, from the start to the end in tenths. The last one asks for the full
      // scroll size, which the browser cuts down to the furthest possible offset.
      for (let part = 0; part <= 10; part++) {
        if (isAcross) scrolled.scrollLeft = (part / 10) * scrolled.scrollWidth
        else scrolled.scrollTop = (part / 10) * scrolled.scrollHeight
        await new Promise((resolve) => requestAnimationFrame(resolve))
        const places = rows().map((row) => row.getBoundingClientRect())
        most = Math.max(most, places.length)
        // Distances inward from the edges of the box. A negative one means that the row reaches
        // past the edge.
        const starts = places.map(({ left, top }) => (isAcross ? left - box.left : top - box.top))
        const ends = places.map(({ bottom, right }) => (isAcross ? box.right - right : box.bottom - bottom))
        // If even the outermost row leaves more than 12 pixels free at the start or 24 at the end,
        // the frame has a gap. Starts of -30, 10 and 50 are fine, because -30 covers the edge.
        // Without rows, `Math.min()` is Infinity, which counts as a gap too.
        if (Math.min(...starts) > 12 || Math.min(...ends) > 24) missing++
      }
      return { isAtEnd: rows().at(-1)!.dataset.fileSystemItem!.includes('19999'), isLight: most < 150, missing }
    }, view === 'gallery')
    // The view stands on both sides only so that a failure tells which one it was.
    expect([view, seen]).toEqual([view, { isAtEnd: true, isLight: true, missing: 0 }])
  }
})

test('rows keep their place and state while many others appear', async () => {
  const page = await openScene(import.meta.url, 'Some')
  const path = 'Note 00300 of the long tour through Flanders.txt'
  for (const view of ['list', 'table', 'columns'] as const) {
    await page.evaluate((wanted) => window.look({ view: wanted }), view)
    await page.evaluate((wanted) => window.handle.select([wanted]), path)
    // Moves the selection off the measured row, so that it is watched as an ordinary one.
    await page.evaluate((wanted) => window.handle.select([wanted]), 'Note 00302 of the long tour through Flanders.jpg')
    const row = item(page, path)
    const moved = await row.evaluate(async (element, name) => {
      const before = element.getBoundingClientRect().top
      for (let count = 0; count < 15; count++) {
        // The view's name in the path keeps the files of the three rounds apart, since they all
        // pile up on one page.
        window.setItems((items) => [...items, { kind: 'file', path: `Aaa ${name} ${count}.txt` }])
        // Waits for a new task after each file, so the fifteen arrive one after another and not in
        // one batch.
        await new Promise((resolve) => setTimeout(resolve))
      }
      await new Promise((resolve) => requestAnimationFrame(resolve))
      // A row that was replaced is no longer in the document, even if a new one looks the same.
      // Otherwise the result is how far it moved on screen, which must be 0.
      return element.isConnected ? element.getBoundingClientRect().top - before : 'drawn anew'
    }, view)
    expect([view, moved]).toEqual([view, 0])
  }
})

test('a table expands folders in place, by keyboard and mouse', async () => {
  const page = await open('Tour', 'table')
  await item(page, 'Photos of the hall/').click()
  await page.keyboard.press('ArrowRight')
  // Levels count from 1, so the contents of a top folder are at 2. Polled, because the folder's
  // contents may first have to load.
  await expect.poll(() => item(page, 'Photos of the hall/Stage.jpg').getAttribute('aria-level')).toBe('2')
  await page.getByRole('button', { name: 'Unfold Upstairs' }).click()
  await item(page, 'Photos of the hall/Upstairs/Balcony.jpg').click()
  await item(page, 'Room list.xlsx').click({ modifiers: ['Control'] })
  // Folding takes what was inside out of the selection, at any depth: `Balcony.jpg` goes, while
  // `Room list.xlsx` lies outside and stays.
  await page.getByRole('button', { name: 'Fold Photos of the hall' }).click()
  expect(await selected(page)).toEqual(['Room list.xlsx'])
  await page.getByRole('button', { name: 'Unfold Photos of the hall' }).click()
  // Upstairs was not folded itself, so it is open again as soon as its parent is.
  await item(page, 'Photos of the hall/Upstairs/Balcony.jpg').click()
  await page.keyboard.press('ArrowLeft')
  expect(await selected(page)).toEqual(['Photos of the hall/Upstairs/'])
  // The first press went from the file to its folder. This one finds an open folder selected, so
  // it folds that and stays there.
  await page.keyboard.press('ArrowLeft')
  expect(await item(page, 'Photos of the hall/Upstairs/').getAttribute('aria-expanded')).toBe('false')
  await page.getByRole('button', { name: 'Unfold Locked' }).click()
  expect(await page.getByText('You may not look into this folder.').count()).toBe(1)
})

test('a column can be widened by mouse and by keyboard, and others are shown from the header', async () => {
  const page = await open('Tour', 'table')
  const edge = page.getByRole('separator', { name: 'Width of Kind' })
  const width = async () => Number(await edge.getAttribute('aria-valuenow'))
  const [before, at] = [await width(), (await edge.boundingBox())!]
  await page.mouse.move(at.x + 2, at.y + 10)
  await page.mouse.down()
  await page.mouse.move(at.x - 48, at.y + 10, { steps: 3 })
  await page.mouse.up()
  // The edge is on the column's left, so dragging left widens it. From 2 to -48 is 50 pixels.
  expect(await width()).toBe(before + 50)
  await edge.focus()
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('ArrowRight')
  // Two presses to the right narrow the column by 16 pixels each: 50 - 32 = 18.
  expect(await width()).toBe(before + 18)
  // Neither the drag nor the arrow keys on the edge may select a row.
  expect(await selected(page)).toEqual([])

  await page.getByRole('columnheader', { name: 'Size' }).click({ button: 'right' })
  await page.getByRole('menuitemcheckbox', { name: 'Created' }).click()
  await page.getByRole('columnheader', { name: 'Created' }).getByRole('button').click()
  expect(await page.getByRole('columnheader', { name: 'Created' }).getAttribute('aria-sort')).toBe('descending')
})

test('the keyboard moves through columns into folders and back, with information about the file at the end', async () => {
  const page = await open('Tour', 'columns')
  await item(page, 'Photos of the hall/').click()
  // Each column is a listbox: one for the top folder and one for the folder just clicked.
  expect(await page.getByRole('listbox').count()).toBe(2)
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('ArrowDown')
  expect(await selected(page)).toEqual(['Photos of the hall/Stage.jpg'])
  expect(await page.getByRole('region', { name: 'About Stage.jpg' }).getByText('Modified').count()).toBe(1)
  await page.keyboard.press('ArrowLeft')
  expect(await selected(page)).toEqual(['Photos of the hall/'])
})

test('the gallery shows something at once, then the selected file, and keeps the last ones loaded', async () => {
  const page = await open('Tour', 'gallery')
  // Files that are kept but not on show are `inert`, so this finds only the current one.
  const stage = page.locator('[data-file-system-stage] > :not([inert])')
  // Until something is selected, that is the first.
  await stage.waitFor()
  expect(await selected(page)).toEqual([])
  await item(page, 'Poster draft.jpg').click()
  const picture = await stage.getByRole('img', { name: 'Poster draft.jpg' }).elementHandle()
  await page.keyboard.press('ArrowRight')
  expect(await selected(page)).toEqual(['Practice track, second alto.mp3'])
  expect(await stage.getByText('mp3', { exact: true }).count()).toBe(1)
  await page.keyboard.press('ArrowLeft')
  const again = await stage.getByRole('img', { name: 'Poster draft.jpg' }).elementHandle()
  // Compares the elements themselves. A picture loaded again would look the same but be another
  // element.
  expect(await picture?.evaluate((one, other) => one === other, again)).toBe(true)
})

test('a screen reader is told each view, its groups and the number of entries', async () => {
  const page = await open('Tour', 'table')
  // The 15 entries and the header row, which counts as a row here.
  expect(await page.getByRole('treegrid', { name: 'Tour 2027' }).getAttribute('aria-rowcount')).toBe('16')
  await page.evaluate(() => window.look({ view: 'list' }))
  expect(
    await page
      .getByRole('grid', { name: 'Tour 2027' })
      .getByRole('row', { name: /Room list\.xlsx.*Excel workbook/ })
      .count(),
  ).toBe(1)
  for (const view of ['icons', 'columns'] as const) {
    await page.evaluate((wanted) => window.look({ group: 'kind', view: wanted }), view)
    const group = page.getByRole('listbox', { name: 'Tour 2027' }).getByRole('group', { name: 'Spreadsheets' })
    expect(await group.getByRole('option').count()).toBe(3)
  }
  // Takes the grouping off again, so that the size of the set is that of the whole listing: 15,
  // with no header to count.
  await page.evaluate(() => window.look({ group: null, view: 'gallery' }))
  expect(await page.getByRole('option', { name: 'Room list.xlsx' }).getAttribute('aria-setsize')).toBe('15')
})
