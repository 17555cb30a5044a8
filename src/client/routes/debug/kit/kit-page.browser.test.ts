/*
 * Opens the kit's light scene in a browser and works it mostly by keyboard. Each test opens a page
 * of its own, so none depends on what another left open. What settles over several frames is
 * polled rather than read once.
 */
import { expect, test } from 'vitest'
import { openScene, type SceneOptions } from '../../../../../tests/browser/open-scene.ts'
import { unnamedControls } from '../../../../../tests/browser/unnamed-controls.ts'

/** Without the app, the sites that its texts name have no icons. */
const openKit = (options?: SceneOptions) => openScene(import.meta.url, 'Light', { expectedErrors: /Failed to load resource/, ...options })

test('every control of the kit has a name for a screen reader', async () => {
  const page = await openKit()
  const { count, unnamed } = await unnamedControls(page)
  // An empty page would have no unnamed controls either, so the count shows that the kit was
  // drawn.
  expect(count).toBeGreaterThan(60)
  expect(unnamed).toEqual([])
})

test('what a control opens bears its name', async () => {
  const page = await openKit()
  for (const [control, panel] of [
    [page.getByRole('button', { name: 'Popover' }), page.getByRole('dialog', { name: 'Popover' })],
    [page.getByRole('button', { name: 'Chat menu' }), page.getByRole('menu', { name: 'Chat menu' })],
  ]) {
    await control.press('Enter')
    await panel.waitFor()
    await page.keyboard.press('Escape')
    // The panel has to be gone before the next control is pressed.
    await expect.poll(() => panel.count()).toBe(0)
  }
})

test('the row that the keys come to in a long select stands clear of its arrows', async () => {
  // The low window makes the list too long to show whole, so it has to scroll.
  const page = await openKit({ size: { width: 900, height: 600 } })
  await page.getByRole('combobox', { name: 'Month' }).press('Enter')
  await page.getByRole('option', { name: 'Month 1', exact: true }).waitFor()
  // Nineteen presses lead from Month 1 to Month 20.
  for (let row = 1; row < 20; row++) await page.keyboard.press('ArrowDown')
  const isUncovered = () =>
    page.evaluate(() => {
      const row = document.activeElement!
      const { bottom, left, top } = row.getBoundingClientRect()
      // Looks 2 pixels inside the row's upper and lower edges. A scroll arrow lying over the row
      // would be found there in its place.
      return row.textContent === 'Month 20' && [top + 2, bottom - 2].every((y) => row.contains(document.elementFromPoint(left + 20, y)))
    })
  await expect.poll(isUncovered).toBe(true)
})

test('a long dialog is read with the keys', async () => {
  const page = await openKit()
  await page.getByRole('button', { name: 'Long dialog' }).press('Enter')
  const body = page.locator('[data-slot=dialog-body]')
  // Keys pressed before the focus is in the dialog would go to the page behind it.
  await expect.poll(() => page.evaluate(() => document.activeElement?.closest('[role=dialog]') !== null)).toBe(true)
  await page.keyboard.press('PageDown')
  await expect.poll(() => body.evaluate((element) => element.scrollTop)).toBeGreaterThan(100)
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await expect.poll(() => body.count()).toBe(0)
})

test('with less motion nothing waits for an animation', async () => {
  const page = await openKit({ reducedMotion: true })
  await page.getByRole('button', { name: 'Worked for 1 minute' }).click()
  const text = page.getByText('Counted who has signed up')
  await text.waitFor()
  // Counts only CSS transitions that take time; those with a duration of 0 and keyframe animations
  // are left out.
  const moving = await page.evaluate(
    () =>
      document
        .getAnimations()
        .filter((animation) => animation instanceof CSSTransition && Number(animation.effect?.getComputedTiming().duration) > 0).length,
  )
  expect(moving).toBe(0)
})
