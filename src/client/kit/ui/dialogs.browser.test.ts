/*
 * Drives the dialog scenes in a real browser and checks who gets the keyboard at each step. The
 * tests press real keys, then poll, because closing, focus moves and fades end some time after the
 * key press. The scenes put functions such as setActive, fail and finish on the window, and the
 * tests use these to switch the tab or settle a deletion from outside. Steps within one test build
 * on each other: each starts from the focus and the open layers that the step before left.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

/**
 * Names the focused element by its text, which is enough because the buttons in a scene have
 * different labels.
 */
const focused = (page: Page) => page.evaluate(() => document.activeElement?.textContent)
/** Does what the close-tab shortcut does while the window is held. */
const closeInnermost = (page: Page) => page.evaluate(() => (window as unknown as { closeInnermost(): unknown }).closeInnermost())
/**
 * Calls a function that a scene has put on the window. Name and argument travel as one object,
 * because evaluate passes a single value to the page. The result is dropped, so a function that is
 * not there shows up only as a thrown error.
 */
const call = (page: Page, name: string, argument?: unknown) =>
  page.evaluate(
    (wanted) => {
      const called = window as unknown as Record<string, (argument: unknown) => void>
      called[wanted.name](wanted.argument)
    },
    { name, argument },
  )

test('one Escape closes one thing, and the focus returns step by step', async () => {
  const page = await openScene(import.meta.url, 'Nested')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  const dialog = page.getByRole('dialog', { name: 'Edit the chat' })
  await dialog.waitFor()
  // The focus lands on the first button in the dialog. Keyboard focus also opens that button's
  // tooltip, so two layers are now open for the next Escape.
  await expect.poll(() => focused(page)).toBe('More')
  await expect.poll(() => page.getByRole('tooltip').count()).toBe(1)
  await page.keyboard.press('Escape')
  await expect.poll(() => page.getByRole('tooltip').count()).toBe(0)
  // Checked at once, without polling: the Escape that closed the tooltip must have left the dialog
  // alone.
  expect(await dialog.count()).toBe(1)

  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await page.getByRole('menu').waitFor()
  await page.keyboard.press('Escape')
  await expect.poll(() => page.getByRole('menu').count()).toBe(0)
  // The menu gives the focus back to its own trigger, not to the start of the dialog. The next Tab
  // relies on this to reach Delete.
  await expect.poll(() => focused(page)).toBe('Colour')

  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await page.getByRole('alertdialog', { name: 'Delete it?' }).waitFor()
  // The question opens with the harmless answer focused, so a second Enter would not delete.
  await expect.poll(() => focused(page)).toBe('Cancel')
  await page.keyboard.press('Escape')
  await expect.poll(() => page.getByRole('alertdialog').count()).toBe(0)
  expect(await dialog.count()).toBe(1)
  await expect.poll(() => focused(page)).toBe('Delete')

  // The person can continue typing before the dialog has faded out.
  await page.addStyleTag({ content: '* { transition-duration: 60s !important }' })
  await page.keyboard.press('Escape')
  await expect.poll(() => focused(page)).toBe('Edit')
  // The slowed fade keeps the dialog in the page for 60 seconds. A count of 1 here proves that the
  // focus went back to Edit during the fade and not after it.
  expect(await dialog.count()).toBe(1)
})

test('holding Tab stays in the dialog, however long a frame takes', async () => {
  const page = await openScene(import.meta.url, 'Nested')
  await page.getByRole('button', { name: 'Edit' }).click()
  await expect.poll(() => focused(page)).toBe('More')
  // Delays each animation frame callback by at least a second, so focus handling that waits for a
  // frame runs long after the next key press.
  await page.evaluate(() => {
    const nextFrame = requestAnimationFrame
    window.requestAnimationFrame = (callback) => window.setTimeout(() => nextFrame(callback), 1000)
  })
  // The dialog has three buttons and starts on More, so four presses go Colour, Delete and then
  // past the end.
  for (let count = 0; count < 4; count++) await page.keyboard.press('Tab')
  expect(await page.evaluate(() => document.activeElement?.closest('[data-slot=dialog-portal]') !== null)).toBe(true)
  // Once the delayed frames have run, the focus has come round to the first button.
  await expect.poll(() => focused(page)).toBe('More')
})

test('nested dialogs close one by one, and only hold the window while their tab is selected', async () => {
  const page = await openScene(import.meta.url, 'Nested')
  // The scene prints the number of current window holds, so the text is '2' while the dialog and
  // the question inside it both hold the window.
  const holds = () => page.locator('output').textContent()
  await page.getByRole('button', { name: 'Edit' }).click()
  await page.getByRole('button', { name: 'Delete' }).click()
  await expect.poll(holds).toBe('2')
  // The dialogs wait with their tab, and don't cover the tab that is now shown.
  await call(page, 'setActive', false)
  await expect.poll(holds).toBe('0')
  // Counts visible elements only, because the waiting dialogs may stay in the page while their tab
  // is hidden. The slot selector ends in "overlay" to catch the overlays of both kinds of dialog.
  await expect.poll(() => page.locator('[role=alertdialog], [role=dialog], [data-slot$=overlay]').filter({ visible: true }).count()).toBe(0)
  await call(page, 'setActive', true)
  await expect.poll(holds).toBe('2')

  // Each call closes one layer, the innermost first: the question goes and the dialog stays, then
  // the second call closes the dialog.
  expect(await closeInnermost(page)).toBe(true)
  await expect.poll(() => page.getByRole('alertdialog').count()).toBe(0)
  await expect.poll(() => page.getByRole('dialog').count()).toBe(1)
  expect(await closeInnermost(page)).toBe(true)
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
  await expect.poll(holds).toBe('0')
})

test('a running deletion cannot be left, and a failed one says so and can be repeated', async () => {
  const page = await openScene(import.meta.url, 'Deletion')
  const dialog = page.getByRole('alertdialog')
  // Opens the question through the menu, as a person would. It is run again for each case, so
  // every case also shows that the one before left the menu usable.
  const ask = async () => {
    await page.getByRole('button', { name: 'More' }).click()
    await page.getByRole('menuitem', { name: 'Delete…' }).click()
  }
  await ask()
  // A plain name matches any button whose label contains it, so exact keeps this to the button
  // labelled just "Delete".
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await page.getByText('Deleting…').waitFor()
  await page.keyboard.press('Escape')
  // The hold is still there but refuses to close, which the close-tab shortcut sees as false.
  expect(await closeInnermost(page)).toBe(false)
  expect(await dialog.count()).toBe(1)

  await call(page, 'fail')
  await page.getByRole('alert').waitFor()
  await page.getByRole('button', { name: 'Try again' }).waitFor()
  await page.keyboard.press('Enter') // The button still has the focus.
  await page.getByText('Deleting…').waitFor()
  // The second attempt has put its own finish on the window, so this ends the repeated deletion
  // and not the failed one.
  await call(page, 'finish')
  await expect.poll(() => dialog.count()).toBe(0)

  await ask()
  await dialog.waitFor()
  // The failure message from the earlier attempt must not show up in a newly opened question.
  expect(await page.getByRole('alert').count()).toBe(0)
  await page.keyboard.press('Escape')
  await expect.poll(() => dialog.count()).toBe(0)
  await expect.poll(() => focused(page)).toBe('More')

  // If the work ends while another tab is shown, the dialog is gone when the person returns, and the next one can be closed again.
  await ask()
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await page.getByText('Deleting…').waitFor()
  await call(page, 'setActive', false)
  // The state "hidden" is met by an element that is invisible as well as by one that is gone, so
  // this only shows that the dialog left the screen.
  await dialog.waitFor({ state: 'hidden' })
  await call(page, 'finish')
  // Counts elements whether visible or not, so it passes only when the finished dialog has really
  // left the page, even though its tab is still in the background.
  await expect.poll(() => page.getByText('Deleting…').count()).toBe(0)
  await call(page, 'setActive', true)
  await ask()
  await dialog.waitFor()
  await page.keyboard.press('Escape')
  await expect.poll(() => dialog.count()).toBe(0)

  await ask()
  await page.getByRole('button', { name: 'Archive instead' }).click()
  await page.getByText('Archived').waitFor()
  await expect.poll(() => dialog.count()).toBe(0)

  // The menu item that opened the dialog is gone, but no key reaches a dialog that is fading out.
  await ask()
  await expect.poll(() => focused(page)).toBe('Cancel')
  // The fade-in has to be over first. Otherwise the 60 second rule below could stretch it too, and
  // the test would no longer be about fading out.
  await expect.poll(() => dialog.evaluate((panel) => getComputedStyle(panel).opacity)).toBe('1')
  await page.addStyleTag({ content: '* { transition-duration: 60s !important }' })
  await page.keyboard.press('Escape')
  await expect.poll(() => focused(page)).not.toBe('Cancel')
  expect(await dialog.count()).toBe(1)
})
