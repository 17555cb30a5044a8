/*
 * Drives two scenes in a browser and checks the text that the information card ends up showing.
 * The tests steer a scene through `window.info`: they select items, change what the scripted
 * requests answer, and read the log of requests. Checks poll where rendering or an answer has to
 * catch up first.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'
import type {} from './file-info.scenes.tsx'

const card = (page: Page) => page.getByRole('complementary', { name: 'Info' })
/** The labels of the facts, with the text about the size. */
const facts = async (page: Page) => {
  const labels = await card(page).locator('dt').allInnerTexts()
  const size = card(page).locator('dl > div', { hasText: 'Size' }).locator('dd')
  // The size's text goes after the labels, so the letter gives `Where, Created, Modified, Size,
  // 41.3 KB`. The count comes first because `innerText` would wait for a row that isn't there
  // until it times out.
  return [...labels, ...((await size.count()) ? [(await size.innerText()).trim()] : [])]
}
const NO_THUMBNAILS = { expectedErrors: /Failed to load resource/ }

test('the card describes the selection, and counts a folder again each time', async () => {
  const page = await openScene(import.meta.url, 'Card', NO_THUMBNAILS)
  await expect.poll(() => facts(page)).toEqual(['Where', 'Created', 'Modified', 'Size', '41.3 KB'])
  // This item was created at the start of the epoch and has no modification date, so neither date
  // gets a row.
  await page.evaluate(() => window.info.select({ items: ['old'] }))
  await expect.poll(() => facts(page)).toEqual(['Where', 'Size', '12 bytes'])
  await page.evaluate(() => window.info.select({ items: ['letter', 'folder'] }))
  // The folder carries no size, so the sum is the letter's alone. A note about folders follows in
  // the same cell, hence the partial match.
  await expect.poll(() => facts(page)).toEqual(['Kinds', 'Size', expect.stringContaining('41.3 KB')])

  await page.evaluate(() => window.info.select({ items: ['folder'] }))
  await expect.poll(() => facts(page)).toEqual(['Where', 'Created', 'Modified', 'Size', 'Calculating…'])
  await page.evaluate(() => window.info.changes.size.resolve())
  await expect.poll(() => facts(page)).toContain('More than 7.1 MB')
  // A fresh promise holds back the next count. With the resolved one, the answer could arrive
  // before `Calculating…` is seen.
  await page.evaluate(() => {
    window.info.changes.size = Promise.withResolvers()
    window.info.select({ items: ['letter'] })
  })
  await page.evaluate(() => window.info.select({ items: ['folder'] }))
  await expect.poll(() => facts(page)).toContain('Calculating…')

  await page.getByRole('button', { name: 'Close' }).click()
  expect(await card(page).innerText()).toContain('Nothing selected')
})

test('on a Mac, a disk is only read for the card if the person asked about it', async () => {
  const page = await openScene(import.meta.url, 'Card', NO_THUMBNAILS)
  // The platform is replaced before the disk is selected, so the disk's first render already sees
  // a Mac.
  await page.evaluate(() => {
    Object.defineProperty(navigator, 'platform', { value: 'MacIntel' })
    window.info.select({ items: ['disk'] })
  })
  await expect.poll(() => facts(page)).toEqual(['Where'])
  expect(await page.evaluate(() => window.info.asked)).toEqual([])
  await page.evaluate(() => window.info.select({ items: ['disk'], askedFor: '/Volumes/Backup' }))
  await expect.poll(() => page.evaluate(() => window.info.asked)).toEqual(['size of /Volumes/Backup'])
})

test('an open file is read once for each version, and again when its tab is selected after a change', async () => {
  const page = await openScene(import.meta.url, 'OpenFile', NO_THUMBNAILS)
  const told = () => page.locator('output').first().innerText()
  await expect.poll(told).toBe('Poster%20draft.jpg?version=5.5-41300-6 JPEG image 41300 there')
  // Stores the new facts, then wakes the scripted stream, which yields what `facts` holds when it
  // resumes. Null means that the file is gone.
  const write = (facts: { modifiedAt: number; version: string } | null) =>
    page.evaluate((next) => {
      window.info.changes.facts = next
      window.info.changes.tell()
    }, facts)

  await page.evaluate(() => window.info.show(false))
  await expect.poll(() => page.evaluate(() => window.info.asked)).toEqual(['list', 'left'])
  await write({ modifiedAt: 6, version: '6' })
  // Nothing may change while the tab is hidden, so there is no event to poll for and the test
  // waits a fixed time.
  await page.waitForTimeout(100)
  expect(await told()).toContain('version=5.5')
  await page.evaluate(() => window.info.show(true))
  // The space after the 6 ends the version, so a longer one such as `6-1` wouldn't pass.
  await expect.poll(told).toContain('version=6 ')
  await expect.poll(() => page.evaluate(() => window.info.asked)).toEqual(['list', 'left', 'list'])
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>'
  // The route must exist before version 7 is written: the new version changes the picture's
  // address, which loads it again and gives the 30 × 20 to show.
  await page.route('**/at/computer-file/**', (route) => route.fulfill({ body: picture, contentType: 'image/svg+xml' }))
  await write({ modifiedAt: 7, version: '7' })
  await expect.poll(() => card(page).innerText()).toContain('30 × 20')
  await write(null)
  // The last known information stays.
  await expect.poll(told).toBe('Poster%20draft.jpg?version=7 JPEG image 41300 gone')
})
