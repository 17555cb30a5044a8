/*
 * Drives the listing in a browser through one scene, by keys alone. The test is a single chain:
 * each step starts from the folder, selection and focus that the step before left. The helpers
 * read paths from the rows' data attributes, and reported actions from a log on `window`.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

const open = (name: string) => openScene(import.meta.url, name)
const selected = (page: Page) =>
  page.locator('[aria-selected="true"]').evaluateAll((rows) => rows.map((row) => (row as HTMLElement).dataset.fileSystemItem))
const focused = (page: Page) => page.evaluate(() => (document.activeElement as HTMLElement | null)?.dataset.fileSystemItem)
/**
 * Reading empties the log, so a check sees just what was told since the last one.
 */
const told = (page: Page) => page.evaluate(() => window.told.splice(0))

test('walks, selects, types ahead and opens by keys alone', async () => {
  const page = await open('Tour')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  expect(await focused(page)).toBe('Photos/')
  // Focus alone selects nothing: the first press picks Photos/, the second moves on to Scores/.
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  expect([await selected(page), await focused(page)]).toEqual([['Scores/'], 'Scores/'])
  await page.keyboard.press('Enter')
  expect(await page.getByRole('option').allTextContents()).toEqual(['Alto.pdf', 'Bass.pdf'])
  // The keyboard goes on in the folder, though the row that had it is gone.
  expect(await focused(page)).toBe('Scores/Alto.pdf')
  // Walking up selects the folder just left, not the first row.
  await page.keyboard.press('Alt+ArrowUp')
  expect([await selected(page), await focused(page)]).toEqual([['Scores/'], 'Scores/'])
  await page.keyboard.type('ba')
  expect(await selected(page)).toEqual(['banana.txt'])
  // A space belongs to the name while one is typed.
  await page.keyboard.press('Space')
  expect((await told(page)).flat()).not.toContain('look')
  await page.keyboard.press('Shift+ArrowDown')
  await page.keyboard.press('Shift+ArrowDown')
  expect(await selected(page)).toEqual(['banana.txt', 'cherry.tar.gz', 'damson.md'])
  await page.keyboard.press('Control+c')
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Delete')
  // Selecting all kept the lead on damson.md, so the look is about that row alone.
  await page.keyboard.press('Space')
  expect(await told(page)).toEqual([
    ['copy', ['banana.txt', 'cherry.tar.gz', 'damson.md']],
    ['trash', ['Photos/', 'Scores/', 'apple.txt', 'banana.txt', 'cherry.tar.gz', 'damson.md']],
    ['look', 'damson.md'],
  ])
  // Brings one more row to the six that Control+a picked.
  await page.keyboard.press('Control+h')
  expect(await page.getByRole('option').count()).toBe(7)
})
