import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

test('questions of the app come one after another; Return gives the first answer, Escape the harmless one', async () => {
  const page = await openScene(import.meta.url, 'Asked')
  const title = () => page.getByRole('alertdialog').getByRole('heading').textContent()
  await page.getByRole('button', { name: 'Ask' }).click()
  expect(await title()).toBe('First?')
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe('Quit')
  await page.keyboard.press('Enter')
  await expect.poll(title).toBe('Second?')
  await page.keyboard.press('Escape')
  await expect.poll(() => page.locator('output').textContent()).toBe('First? Quit, Second? Cancel')
  await expect.poll(() => page.getByRole('alertdialog').count()).toBe(0)
})
