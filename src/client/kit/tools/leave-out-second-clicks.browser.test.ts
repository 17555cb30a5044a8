/*
 * Uses real mouse input on the Rows scene to check when the second click of a double click counts
 * and when it is left out.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

test('a double click removes one row, clicks one after the other count one by one, and a field that came takes the second', async () => {
  const page = await openScene(import.meta.url, 'Rows')
  const rows = () => page.getByRole('button', { name: /^\w+$/ }).allTextContents()
  const { x = 0, y = 0 } = (await page.getByRole('button', { name: 'One' }).boundingBox()) ?? {}
  // The point is measured once and kept, so each removal moves the next row under the pointer.
  const [left, top] = [x + 20, y + 10]
  await page.mouse.dblclick(left, top)
  expect(await rows()).toEqual(['Two', 'Three', 'Four'])
  await page.mouse.click(left, top)
  await page.mouse.click(left, top)
  expect(await rows()).toEqual(['Four'])
  await page.mouse.dblclick(left, top)
  // The first double click recorded only "One", not a press on "Two", which had moved up. "Four"
  // stays as the last row and gets both presses.
  expect(await page.locator('output').textContent()).toBe('One,Two,Three,Four,Four')

  const words = await page.getByRole('button', { name: 'Some words' }).boundingBox()
  await page.mouse.dblclick((words?.x ?? 0) + 10, (words?.y ?? 0) + 10)
  // The second click selected "Some" in the new field, so typing replaces just that word.
  await page.keyboard.type('All')
  expect(await page.getByRole('textbox', { name: 'Name' }).inputValue()).toBe('All words')
})

test('a double click opens something and leaves it open, and counts twice on a stepper', async () => {
  const page = await openScene(import.meta.url, 'Rows')
  const opener = page.getByRole('button', { name: 'Undo 34 files' })
  await opener.dblclick()
  expect(await opener.getAttribute('aria-expanded')).toBe('true')
  await opener.click()
  expect(await opener.getAttribute('aria-expanded')).toBe('false')
  const zoom = page.getByRole('button', { name: 'Zoom in' })
  await zoom.dblclick()
  // From 1, both clicks count.
  expect(await zoom.textContent()).toBe('3')
})
