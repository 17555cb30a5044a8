/*
 * Drives the Upgrading scene through its page-wide tell function, from a lack of room to the end
 * of the upgrade.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../tests/browser/open-scene.ts'

test('a person without room for their chats can try again by keyboard, and a window reloads if the upgrade ended while it opened', async () => {
  const page = await openScene(import.meta.url, 'Upgrading')
  await page.evaluate(`tell({ done: 0, all: 0, lacking: { bytes: 5_000_000, isStill: false } })`)
  await page.getByRole('heading', { name: 'There isn’t enough room for your chats' }).waitFor()
  // Enter works without a click because the retry button takes the focus when it appears.
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'There still isn’t enough room for your chats' }).waitFor()
  // Waiting starts before tell(null), or the load event could pass unnoticed.
  const reloaded = page.waitForEvent('load')
  await page.evaluate('tell(null)')
  await reloaded
  expect(await page.getByRole('heading').textContent()).toBe('Bringing your chats over')
})
