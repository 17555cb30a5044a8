/*
 * Drives the Handbook scene in a browser to check how a document's outline and search behave. The
 * tests act as a reader would, with mouse, wheel and keys, and use `window.handbook` to replace
 * the text, change the zoom or open the search. Results are read from the current outline entry,
 * the search count and the distance of a heading from the upper edge. What settles only after a
 * frame or a render is polled.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

const current = (page: Page) => page.locator('nav[aria-label=Outline] [aria-current]').textContent()
const entry = (page: Page, name: string) => page.getByRole('navigation', { name: 'Outline' }).getByRole('button', { name })
/** The distance from the upper edge to a heading, in layout pixels. */
const depthOf = (page: Page, name: string, zoom = 1) =>
  page.getByRole('heading', { name }).evaluate((heading, by) => Math.round(heading.getBoundingClientRect().top / by), zoom)

test('the outline follows the reader and leads to every heading, at any zoom', async () => {
  const page = await openScene(import.meta.url, 'Handbook', { size: { width: 1100, height: 700 } })
  await expect.poll(() => current(page)).toBe('Tour handbook')
  await entry(page, 'The concert').click()
  // Read once, without polling, so a slow smooth scroll to the heading would fail here.
  expect(await depthOf(page, 'The concert')).toBe(24)
  expect(await current(page)).toBe('The concert')
  await page.mouse.move(400, 400)
  await page.mouse.wheel(0, 700)
  await expect.poll(() => current(page)).toBe('What to bring')

  // This heading can't scroll to the top, but it is still the current one.
  await entry(page, 'If something happens').click()
  expect(await current(page)).toBe('If something happens')
  await page.mouse.wheel(0, 100)
  await page.evaluate(() => window.handbook.zoom(1.5))
  await expect.poll(() => page.getByTestId('scroller').evaluate((scroller) => scroller.currentCSSZoom)).toBe(1.5)
  await entry(page, 'Where we stay').focus()
  await page.keyboard.press('Enter')
  // At zoom 1.5, 24 layout pixels are 36 on screen, and `depthOf` divides them by 1.5 again.
  expect(await depthOf(page, 'Where we stay', 1.5)).toBe(24)
  await page.mouse.move(300, 300)

  await page.evaluate(() => window.handbook.write('# Alone\n\nA note.'))
  await expect.poll(() => page.getByRole('navigation', { name: 'Outline' }).count()).toBe(0)

  // A text that only has the focus looks like any other.
  await page.evaluate(() => window.handbook.zoom(1))
  const alone = page.getByRole('heading', { name: 'Alone' })
  // The field is added beside the heading by hand, so the focus is within the text while the scene
  // can still replace its Markdown.
  await alone.evaluate(({ parentElement }) => parentElement!.appendChild(document.createElement('textarea')).focus())
  await page.evaluate(() => window.handbook.write('# Alone\n\nA note.\n\n## Not yet'))
  await page.getByRole('button', { name: 'Hide outline' }).waitFor()
  await page.evaluate(() => window.handbook.write('# Alone\n\nA note.'))
  await expect.poll(() => page.getByRole('navigation', { name: 'Outline' }).count()).toBe(0)

  // If an outline appears while the person writes, the text doesn't move.
  await page.keyboard.type('No')
  // The keys went to the field added above, which still has the focus. The box is measured before
  // the second heading brings the outline back.
  const before = await alone.boundingBox()
  await page.evaluate(() => window.handbook.write('# Alone\n\nA note.\n\n## No more'))
  await entry(page, 'No more').waitFor()
  expect(await alone.boundingBox()).toEqual(before)
})

test('a heading that is chosen while the text still scrolls stays in view', async () => {
  const page = await openScene(import.meta.url, 'Handbook', { size: { width: 1100, height: 700 } })
  await entry(page, 'The concert').waitFor()
  await page.mouse.click(400, 400)
  // Not awaited yet: the scroll listener has to be in place before the key below starts the
  // scroll.
  const chosen = entry(page, 'The concert').evaluate(
    (button: HTMLElement) =>
      new Promise<void>((resolve) => {
        // Thirty more frames give what is left of the first scroll time to move the heading away,
        // if it still could.
        let framesLeft = 30
        const next = () => (framesLeft-- ? requestAnimationFrame(next) : resolve())
        const choose = () => {
          button.click()
          next()
        }
        // Only the first scroll event counts, because the click scrolls as well and would
        // otherwise choose the entry again.
        document.querySelector('[data-testid=scroller]')!.addEventListener('scroll', choose, { once: true })
      }),
  )
  await page.keyboard.press('PageDown')
  await chosen
  expect(await depthOf(page, 'The concert')).toBe(24)
})

test('find goes through a document’s text, and leaves its outline out', async () => {
  const page = await openScene(import.meta.url, 'Handbook', { size: { width: 900, height: 700 } })
  await entry(page, 'The concert').waitFor({ state: 'attached' })
  expect(await page.evaluate(() => window.handbook.find())).toBe(true)
  await page.keyboard.type('the concert')
  const found = page.getByRole('search')
  // The outline has an entry with the same words, so a second match would mean that it was
  // searched too.
  await expect.poll(() => found.textContent()).toBe('1 of 1')
  await expect.poll(() => depthOf(page, 'The concert')).toBeLessThan(600)
  // The search is already open, so this focuses its field and selects the old words, which the
  // next keys replace.
  await page.evaluate(() => window.handbook.find())
  await page.keyboard.type('luggage')
  // Five sections repeat the sentence about the luggage 16 times, which makes 80.
  await expect.poll(() => found.textContent()).toMatch(/^\d+ of 80$/)
  const first = Number.parseInt((await found.textContent()) ?? '', 10)
  await page.keyboard.press('Shift+Enter')
  await expect.poll(() => found.textContent()).toBe(`${first - 1} of 80`)
  await page.keyboard.press('Escape')
  await expect.poll(() => found.count()).toBe(0)
})
