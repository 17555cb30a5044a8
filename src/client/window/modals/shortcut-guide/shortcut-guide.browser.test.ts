import { expect, test } from 'vitest'
import { hasKeyboard } from '../../../../../tests/browser/has-keyboard.ts'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

test('"?" opens the guide unless somebody is typing or answering a question, and each opening starts over', async () => {
  const page = await openScene(import.meta.url, 'OverAField')
  const guide = page.getByRole('dialog', { name: 'Keyboard shortcuts' })
  await page.getByLabel('Words').press('?')
  expect(await page.getByLabel('Words').inputValue()).toBe('?')
  await page.getByRole('button', { name: 'Ask' }).press('Enter')
  await page.getByRole('button', { name: 'Yes' }).press('?')
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })

  const rest = page.getByRole('button', { name: 'Rest here' })
  await rest.press('Control+?')
  expect(await guide.count()).toBe(0)
  await rest.press('?')
  await hasKeyboard(guide)
  const all = await guide.locator('kbd').count()
  await page.keyboard.type('zoom in')
  await expect.poll(() => guide.locator('kbd').count()).toBe(2)
  await page.keyboard.press('Escape')
  await guide.waitFor({ state: 'detached' })
  await rest.press('?')
  await expect.poll(() => guide.locator('kbd').count()).toBe(all)
})
