import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

test('the caret of an unused window stops blinking, and starts again with the next key', async () => {
  const page = await openScene(import.meta.url, 'Screens', { file: 'keyboard-home.scenes.tsx' })
  const box = page.getByRole('textbox').first()
  await page.clock.install()
  await box.press('a')
  const blinks = () => box.evaluate((field) => getComputedStyle(field).getPropertyValue('caret-animation'))
  expect(await blinks()).toBe('auto')
  // Real time continues as well, by seconds on a busy computer.
  await page.clock.runFor(4_000)
  expect(await blinks()).toBe('auto')
  await page.clock.runFor(7_000)
  expect(await blinks()).toBe('manual')
  await box.press('b')
  expect(await blinks()).toBe('auto')
})
