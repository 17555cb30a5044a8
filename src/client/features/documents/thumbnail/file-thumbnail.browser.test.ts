/*
 * Drives the tile through three states in a browser while a route handler plays the file host:
 * version 1 has no picture, so its text is drawn, and later versions get an SVG. The order of the
 * steps matters, because the box measured with the viewer must equal the box with the picture.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

test('a file without a picture is drawn by its viewer, without interaction, until another version or theme has one', async () => {
  const page = await openScene(import.meta.url, 'Thumbnail', { expectedErrors: /404|Failed to load/ })
  const asked: string[] = []
  await page.route('https://files.test/**', async (route) => {
    const query = new URL(route.request().url()).searchParams
    const headers = { 'access-control-allow-origin': '*' }
    if (!query.has('thumbnail')) return route.fulfill({ body: 'We leave on Friday.', headers })
    asked.push(`${query.get('theme')} ${query.get('version')}`)
    const body = '<svg xmlns="http://www.w3.org/2000/svg" width="39" height="50"/>'
    return route.fulfill(query.get('version') === '1' ? { headers, status: 404 } : { body, contentType: 'image/svg+xml', headers })
  })
  const show = (theme: string, version: number) =>
    page.evaluate((next) => (window as unknown as { show: (next: unknown) => void }).show(next), { theme, version })
  await show('light', 1)
  await page.getByText('We leave on Friday.').waitFor()
  const tile = page.getByRole('listitem')
  const box = (await tile.boundingBox())!
  await page.keyboard.press('Tab')
  expect(await page.evaluate(() => document.activeElement === document.body)).toBe(true)
  // The scene also has a section without tiles, so a second heading here would mean that empty
  // sections are rendered.
  expect(await page.getByRole('heading').allTextContents()).toEqual(['Notes'])

  await show('light', 2)
  await expect.poll(() => tile.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(39)
  expect(await tile.boundingBox()).toEqual(box)
  await show('dark', 2)
  // A failed picture isn't requested again, and a change of theme alone requests a new one.
  await expect.poll(() => asked).toEqual(['light 1', 'light 2', 'dark 2'])
})
