/*
 * Opens the replay scene in a real browser and drives it by keyboard, slider, pointer and buttons.
 * The steps build on each other, since each one starts from the frame that the last one left.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

test('a chat can be stepped through and played, and its rows say what they were drawn from', async () => {
  const page = await openScene(import.meta.url, 'Replay', { expectedErrors: /Failed to load resource/ })
  const transcript = page.locator('[data-slot=message-scroller-content]')
  const at = () => page.locator('[data-slot=frame-count]').textContent()
  // The counter reads like '1 of 90', so its last word is the number of frames.
  const count = (await at())?.split(' ').at(-1)
  for (const [key, frame] of [
    ['ArrowRight', 2],
    ['ArrowRight', 3],
    ['ArrowLeft', 2],
    ['ArrowLeft', 1],
    ['ArrowLeft', 1],
    ['Shift+ArrowRight', 1],
  ]) {
    // prettier-ignore
    await page.keyboard.press(`${key}`)
    // The second ArrowLeft in a row at frame 1 stays there, and an arrow with Shift held is
    // ignored.
    await expect.poll(at).toBe(`${frame} of ${count}`)
  }

  // A paused frame shows everything at once, and nothing from later frames.
  const slider = page.getByRole('slider', { name: 'Frame' })
  await slider.fill(`${Number(count) - 1}`)
  await transcript.getByText('€ 3,876').waitFor()
  await slider.fill('24')
  await transcript.getByText('Both offers are there.').waitFor()
  // This text was visible before the slider went back, so it proves that later content is removed
  // again.
  expect(await transcript.getByText('€ 3,876').count()).toBe(0)

  await transcript.getByText('Both offers are there.').hover()
  await page.getByRole('region', { name: 'Row' }).getByRole('heading', { name: 'Words' }).waitFor()

  await page.getByRole('combobox', { name: 'Speed' }).click()
  await page.getByRole('option', { name: '8×' }).click()
  await page.getByRole('button', { name: 'Play', exact: true }).click()
  await transcript.getByText('€ 3,876').waitFor()
  // It stops by itself.
  await page.getByRole('button', { name: 'Play', exact: true }).waitFor()
  expect(await at()).toBe(`${count} of ${count}`)
})
