/*
 * Opens the scene in a browser and compares the button's text and the class of `html` as the
 * stored theme and the system's scheme change.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

test('the window follows the stored theme, or the system’s if that was chosen', async () => {
  const page = await openScene(import.meta.url, 'Themed')
  const store = (theme: string) => page.evaluate((value) => (window as unknown as { store(theme: string): void }).store(value), theme)
  const shows = async (words: string, classes: string) => {
    // The text reads stored theme, resolved theme, then the theme last asked for.
    await expect.poll(() => page.getByRole('button').textContent()).toBe(words)
    expect(await page.locator('html').getAttribute('class')).toBe(classes)
  }
  await shows('system light nothing', 'light')
  await page.emulateMedia({ colorScheme: 'dark' })
  await shows('system dark nothing', 'dark')
  await store('light')
  await shows('light light nothing', 'light')
  // The scheme was already dark, so it goes to light and back to cause real changes, which a
  // stored theme must ignore.
  await page.emulateMedia({ colorScheme: 'light' })
  await page.emulateMedia({ colorScheme: 'dark' })
  await shows('light light nothing', 'light')
  await page.getByRole('button').click()
  await shows('light light dark', 'light')
  await store('system')
  await shows('system dark dark', 'dark')
})
