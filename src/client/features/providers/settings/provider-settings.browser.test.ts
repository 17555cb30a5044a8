/*
 * Drives the provider settings in a real page, against the scripted procedures of the scenes next
 * to it. One test goes from the model picker to a refused key and replaces it without a mouse; the
 * other opens a row from an error's card and turns it off, on and removes it. The steps depend on
 * their order, because both the page's focus and the scripted state carry over from one to the
 * next.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

test('from the model picker, a refused key is explained, can be replaced by keyboard, and is tested', async () => {
  const page = await openScene(import.meta.url, 'FromPicker')
  await page.getByRole('button', { name: /^Model/ }).press('Enter')
  await page.getByText('Couldn’t load models from Work').waitFor()
  await page.getByText('OpenAI doesn’t accept the key').waitFor()
  // The list gets the focus one frame after it is drawn.
  await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))))
  // Polled because the focus moves after drawing. The Tab presses below count from this field, so
  // they must not start earlier.
  await expect.poll(() => page.getByPlaceholder('Search models').evaluate((field) => field === document.activeElement)).toBe(true)
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  // Two stops after the search field is the control that opens the settings dialog.
  await page.keyboard.press('Enter')
  const dialog = page.getByRole('dialog', { name: 'Providers' })
  const key = dialog.getByLabel('API key')
  // The row is already open with its key field focused, so the typing below needs no click.
  await expect.poll(() => key.evaluate((field) => field === document.activeElement)).toBe(true)
  // Eight characters long, which is why the selection is later expected to be [0, 8].
  await page.keyboard.type('sk-worse')
  await page.keyboard.press('Enter')
  await dialog.getByRole('alert').filter({ hasText: 'Couldn’t check the OpenAI API key' }).waitFor()
  // The earlier problem isn't shown as well.
  expect(await dialog.getByText('doesn’t accept the key').count()).toBe(1)
  // The wrong key is selected, so typing replaces it.
  await expect.poll(() => key.evaluate((field: HTMLInputElement) => [field.selectionStart, field.selectionEnd])).toEqual([0, 8])
  await page.keyboard.type('sk-good')
  await page.keyboard.press('Enter')
  await dialog.getByText('It works').waitFor()
  // The scene records a change before it decides whether to refuse it, so the wrong key is listed
  // too. The exact match also proves that nothing else was saved.
  expect(await page.evaluate(() => (globalThis as typeof globalThis & { calls: unknown[] }).calls)).toEqual([
    { apiKey: 'sk-worse' },
    { apiKey: 'sk-good' },
  ])
})

test('an error’s card opens the provider’s own row with its state, where it can be turned off and removed', async () => {
  const page = await openScene(import.meta.url, 'FromErrorCard')
  await page.getByRole('button', { name: 'Open provider settings' }).click()
  const dialog = page.getByRole('dialog', { name: 'Providers' })
  const row = dialog.getByRole('listitem').filter({ hasText: 'Work' })
  await row.getByRole('status').filter({ hasText: 'doesn’t accept the key' }).waitFor()
  // The form is open without a click on Edit, because the mark opens the row as well as testing
  // it.
  await row.getByLabel('API key').waitFor()

  await row.getByRole('button', { name: 'More for Work' }).click()
  await page.getByRole('menuitem', { name: 'Turn off' }).click()
  // Turning off hides the form but leaves the row marked as open in the section.
  await row.getByRole('button', { name: 'Turn on' }).click()
  // The form opens again, and gets the focus a moment later, which would close the menu.
  await expect.poll(() => row.getByLabel('API key').evaluate((field) => field === document.activeElement)).toBe(true)
  await row.getByRole('button', { name: 'More for Work' }).click()
  await page.getByRole('menuitem', { name: 'Remove…' }).click()
  // Without `exact`, the name would match as part of a longer one.
  await page.getByRole('button', { name: 'Remove', exact: true }).click()
  // While the question covers the rows, they can't be found by their role.
  await dialog.getByRole('listitem').filter({ hasText: 'Ollama' }).waitFor()
  await row.waitFor({ state: 'detached' })
  // The other connection must survive the removal.
  expect(await dialog.getByRole('listitem').filter({ hasText: 'Ollama' }).count()).toBe(1)

  // A small window at twice the size.
  await page.setViewportSize({ width: 320, height: 480 })
  // True if nothing sticks out sideways. The check for a width above 0 keeps a page without layout
  // from passing, since 0 <= 0 would hold.
  const hasRoom = () =>
    dialog.locator('[data-slot=settings-page]').evaluate(({ clientWidth, scrollWidth }) => clientWidth > 0 && scrollWidth <= clientWidth)
  await expect.poll(hasRoom).toBe(true)
})
