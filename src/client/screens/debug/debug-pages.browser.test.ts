/*
 * Opens scenes of the debug pages in a browser and checks what needs one: focus, scrolling,
 * covered rows, running transitions and the names of controls. The first tests use the scene of
 * basic controls and differ in window size or motion setting. The later ones check that a
 * requested state leads to the right place and tab. The last one goes through the listed states of
 * all pages in a single scene, which it tells from outside what to draw.
 */
import { expect, test } from 'vitest'
import { hasKeyboard } from '../../../../tests/browser/has-keyboard.ts'
import { openScene, type SceneOptions } from '../../../../tests/browser/open-scene.ts'
import { unnamedControls } from '../../../../tests/browser/unnamed-controls.ts'
import { debugPages } from './pages.ts'

/** Without the app, websites in the texts have no icons. */
const openControls = (options?: SceneOptions) =>
  openScene(import.meta.url, 'Controls', { expectedErrors: /Failed to load resource/, ...options })

test('every basic control has a name for a screen reader', async () => {
  const page = await openControls()
  await page.getByRole('button', { name: 'Popover' }).waitFor()
  const { count, unnamed } = await unnamedControls(page)
  // Guards the check itself: if the page drew hardly any controls, the list of unnamed ones would
  // be empty and prove nothing.
  expect(count).toBeGreaterThan(60)
  expect(unnamed).toEqual([])
})

test('what a control opens has its name', async () => {
  const page = await openControls()
  for (const [control, panel] of [
    [page.getByRole('button', { name: 'Popover' }), page.getByRole('dialog', { name: 'Popover' })],
    [page.getByRole('button', { name: 'Chat menu' }), page.getByRole('menu', { name: 'Chat menu' })],
  ]) {
    await control.press('Enter')
    await panel.waitFor()
    await page.keyboard.press('Escape')
    // Polled, since a panel can stay in the document while it closes. The next control is pressed
    // only once this panel is gone.
    await expect.poll(() => panel.count()).toBe(0)
  }
})

test('the selected row in a long select is not covered by its arrows', async () => {
  const page = await openControls({ size: { width: 900, height: 600 } })
  await page.getByRole('combobox', { name: 'Month' }).press('Enter')
  // Arrow keys go to the element that has focus, so the list must be ready for them before the
  // presses below.
  await hasKeyboard(page.getByRole('listbox').filter({ hasText: 'Month 1' }))
  // Nineteen presses, for 1 to 19, lead from the first month to Month 20, the row that the check
  // below expects.
  for (let row = 1; row < 20; row++) await page.keyboard.press('ArrowDown')
  const isUncovered = () =>
    page.evaluate(() => {
      const row = document.activeElement!
      // Probes two points, 2 pixels inside the top and the bottom edge and 20 from the left. For a
      // row from 100 to 132 these are at 102 and 130. An arrow on top of the row would be the
      // element found there, and the row does not contain it.
      const { bottom, left, top } = row.getBoundingClientRect()
      return row.textContent === 'Month 20' && [top + 2, bottom - 2].every((y) => row.contains(document.elementFromPoint(left + 20, y)))
    })
  await expect.poll(isUncovered).toBe(true)
})

test('a long dialog can be scrolled by keyboard', async () => {
  const page = await openControls()
  await page.getByRole('button', { name: 'Long dialog' }).press('Enter')
  const body = page.locator('[data-slot=dialog-body]')
  // PageDown scrolls the dialog only if the focus has moved into it, which can take a moment after
  // the press.
  await expect.poll(() => page.evaluate(() => document.activeElement?.closest('[role=dialog]') !== null)).toBe(true)
  await page.keyboard.press('PageDown')
  await expect.poll(() => body.evaluate((element) => element.scrollTop)).toBeGreaterThan(100)
  // Tab has to reach a control on which Enter closes the dialog. That the body disappears shows
  // that it did.
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await expect.poll(() => body.count()).toBe(0)
})

test('with reduced motion, nothing waits for an animation', async () => {
  const page = await openControls({ reducedMotion: true })
  await page.getByRole('button', { name: 'Worked for 1 minute' }).click()
  const text = page.getByText('Counted who has signed up')
  await text.waitFor()
  // Counts running CSS transitions that take any time. One with a duration of 0 passes, and other
  // kinds of animation are not counted.
  const moving = await page.evaluate(
    () =>
      document
        .getAnimations()
        .filter((animation) => animation instanceof CSSTransition && Number(animation.effect?.getComputedTiming().duration) > 0).length,
  )
  expect(moving).toBe(0)
})

test('a debug page shows the requested state, on its tab', async () => {
  const page = await openScene(import.meta.url, 'Questions')
  // True only if the whole element is within the window's height. One that is cut off at either
  // edge does not count.
  const isInView = (id: string) =>
    page.locator(`[data-debug-state="${id}"]`).evaluate((element) => {
      const { bottom, top } = element.getBoundingClientRect()
      return top >= 0 && bottom <= innerHeight
    })
  await page.getByText('The driver needs a bed too.').waitFor()
  await expect.poll(() => isInView('picked-with-note')).toBe(true)
  const one = page.locator('[data-debug-state=one-question]')
  await one.getByRole('button', { name: 'Two small ones' }).click()
  await one.getByText('"Two small ones"').waitFor()
  await page.locator('[data-debug-state=sending]').getByRole('status', { name: 'Loading' }).waitFor()

  // This scene requests a state but no tab, so the selected tab has to follow from the state.
  const notices = await openScene(import.meta.url, 'Toasts')
  expect(await notices.getByRole('tab', { selected: true }).textContent()).toBe('Toasts')
  await notices.getByRole('button', { name: 'Show: Work that goes on' }).click()
  await notices.getByText('Moving 40 files').waitFor()
  await notices.getByRole('tab', { name: 'Model notices' }).click()
  const rowsOf = (id: string) => notices.locator(`[data-debug-state="${id}"] [data-slot=model-notice]`).count()
  // A state with a notice draws one row for each of the two widths, hence 2. A state with nothing
  // to say draws none.
  expect(await Promise.all(['ready', 'asking', 'refused', 'newer'].map(rowsOf))).toEqual([0, 0, 2, 2])
  expect(await notices.locator('[data-debug-state=ready]').getByText('No row.').count()).toBe(1)
})

test('every state in the search is drawn on its page and tab', async () => {
  const page = await openScene(import.meta.url, 'Any', { expectedErrors: /Failed to load resource/ })
  // The default of one undefined tab gives a page without tabs a single turn, which looks for the
  // states that name no tab.
  for (const { states = [], tabs = [undefined], to } of debugPages) {
    for (const tab of tabs) {
      const listed = states.filter((state) => state.tab === tab?.id).map(({ id }) => id)
      if (!listed.length) continue
      // The scene puts `show` on the window. Calling it changes the page in the same document, so
      // the scene is opened only once for all pages.
      await page.evaluate((asked) => (window as unknown as { show: (page: object) => void }).show(asked), { at: to, tab: tab?.id })
      const drawn = () => page.locator('[data-debug-state]').evaluateAll((all) => all.map((one) => one.getAttribute('data-debug-state')))
      // The order counts too: a page has to draw its states in the order in which they are listed.
      // Polling bridges the time until the new page is drawn.
      await expect.poll(drawn).toEqual(listed)
    }
  }
})
