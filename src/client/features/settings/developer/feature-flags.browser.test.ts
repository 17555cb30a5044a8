/*
 * Drives the `FeatureSwitches` scene in a browser, using the context ring as visible proof that a
 * flag took effect.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

test('an experiment is switched on, and switched back if that cannot be saved', async () => {
  const page = await openScene(import.meta.url, 'FeatureSwitches')
  const ring = page.getByRole('switch', { name: 'Context ring' })
  expect(await ring.isChecked()).toBe(false)
  await ring.click()
  // The scene's newest reply with usage has 49,000 input and 1,000 output tokens: 50,000 of
  // 200,000, or 25%.
  await page.getByRole('img', { name: 'Context: 25%' }).hover()
  await page.getByText('50,000 of about 200,000 tokens of context').waitFor()

  await page.evaluate('turned(false)')
  await expect.poll(() => ring.isChecked()).toBe(false)
  // Makes the next save throw.
  await page.evaluate('fill()')
  await ring.click()
  await expect.poll(() => ring.isChecked()).toBe(false)
  expect(await page.getByRole('img', { name: /Context/ }).count()).toBe(0)
})
