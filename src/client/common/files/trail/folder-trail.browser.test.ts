/*
 * Opens the `Trails` scene in a browser and checks the names in the trails, then the context menu
 * of a part and what it copies. The steps share one page, so the clipboard permission must come
 * before the copy.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

test('a folder is shown by its places, with a menu on each part above it', async () => {
  const page = await openScene(import.meta.url, 'Trails', { size: { width: 1100, height: 300 } })
  // Polled because the names of the volumes arrive after the first render. `allTextContents` joins
  // the parts without their separators, which are not text.
  await expect
    .poll(() => page.locator('[data-wrapping]').allTextContents())
    .toEqual(['marenDocumentsChoirTour 2027', 'Backup diskPhotos2026Summer at the sea', 'Family cloudTrips', 'usrsharedoc'])
  // The first trail in each row has enough space for every name.
  const wide = page.locator('[data-wide]')
  expect(await wide.locator('[data-part] .sr-only').count()).toBe(0)
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  // The same path is drawn at several widths, so `first` picks the widest trail.
  await page.locator('[data-part]', { hasText: 'Documents' }).first().click({ button: 'right' })
  const items = page.getByRole('menuitem')
  await expect.poll(() => items.allTextContents()).toEqual(['Show in File Manager', 'Copy path of “Documents”'])
  await items.last().click()
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('/home/maren/Documents')
  // The last part has no menu unless `lastHasMenu` is set, so no menu item may remain.
  await page.locator('[data-part]', { hasText: 'Tour 2027' }).first().click({ button: 'right' })
  await expect.poll(() => items.count()).toBe(0)
})
