import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../../tests/browser/open-scene.ts'

const texts = (page: Page, column: number) =>
  page.locator(`[id^=cell-][id$="-${column}"]`).evaluateAll((found) =>
    found
      .toSorted((one, other) => one.getBoundingClientRect().top - other.getBoundingClientRect().top)
      .slice(0, 3)
      .map((cell) => cell.textContent),
  )

test('a large table can be scrolled, sorted, filtered and copied, although the window only has some of its rows', async () => {
  const page = await openScene(import.meta.url, 'Tables')
  await page.evaluate(() => window.tables.open(330_000))
  await page.locator('#cell-0-0').waitFor()
  await page.getByText('330,000 rows').waitFor()
  await page.getByRole('grid').evaluate((grid) => grid.scrollTo(0, 6_000_000))
  await page
    .locator('#cell-200000-0')
    .getByText(`name ${(200_000 * 7919) % 100_003}`)
    .waitFor()
  await page.getByRole('grid').evaluate((grid) => grid.scrollTo(0, 0))
  await page.getByRole('columnheader', { name: 'Number' }).getByRole('button').first().click()
  await expect.poll(() => texts(page, 1), { timeout: 15_000 }).toEqual(['0', '0', '0'])
  await page.getByLabel('Filter rows').fill('words 32999')
  await page.getByText('11 of 330,000 rows').waitFor()
  await page.evaluate(() => {
    navigator.clipboard.write = async ([item]) => void (document.title = JSON.stringify(await (await item.getType('text/plain')).text()))
  })
  await page.locator('#cell-0-1').click()
  await page.keyboard.press('Shift+End')
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('Shift+ArrowDown')
  await page.keyboard.press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Copy with column names' }).click()
  await expect.poll(() => page.title()).toMatch(/^"Words\\nsome, words 32999\d?\\nsome, words 32999\d?"$/)
}, 60_000)
