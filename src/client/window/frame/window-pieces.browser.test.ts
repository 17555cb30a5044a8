/*
 * Runs the rail and the bar in a real browser, because sizes, zoom and the computed `app-region`
 * need real layout and styles. The scene writes each action into its `output` element, which the
 * tests read back as one line.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

test('the rail leads to places, and its bottom to the settings, with the person’s initials once they are known', async () => {
  const page = await openScene(import.meta.url, 'Frame', { size: { width: 1300, height: 800 } })
  await page.getByRole('button', { name: 'Chat' }).click()
  // A middle click and a Control click both ask for a new tab, which the scene writes as a plus
  // sign after the place.
  await page.getByRole('button', { name: 'Files' }).click({ button: 'middle' })
  await page.getByRole('button', { name: 'Browser' }).click({ modifiers: ['Control'] })
  await page.getByRole('button', { name: 'Back' }).click()
  expect(await page.getByRole('button', { name: 'Forward' }).isDisabled()).toBe(true)
  await page.getByRole('button', { name: 'Settings' }).click()
  expect(await page.locator('output').textContent()).toBe('chat files+ browser+ back {"kind":"page","tab":"General"}')
  // Passed as a string, since `signIn` exists only as a global in the page. `JSON.stringify` makes
  // the user a valid literal there.
  const signIn = (user: object) => page.evaluate(`signIn(${JSON.stringify({ id: 'u', ...user })})`)
  await signIn({ name: 'Mira Lund' })
  await page.getByText('ML', { exact: true }).waitFor()
  // With an empty name, the initial comes from the email address.
  await signIn({ name: '', email: 'robin@example.com' })
  await page.getByText('R', { exact: true }).waitFor()

  // If there isn't enough space, the places shrink first.
  await page.setViewportSize({ width: 1300, height: 300 })
  const { height, y } = (await page.getByRole('button', { name: 'Settings' }).boundingBox())!
  // The button's lower edge must still be inside the window, which is 300 pixels high.
  expect(y + height).toBeLessThan(300)
  await page.getByRole('button', { name: 'Apps' }).click()
})

test('a double click on a place goes there once', async () => {
  const page = await openScene(import.meta.url, 'Frame', { size: { width: 1300, height: 800 } })
  await page.getByRole('button', { name: 'Chat' }).dblclick()
  // The scene leaves out second clicks, so the output isn't "chat chat".
  expect(await page.locator('output').textContent()).toBe('chat')
})

test('the bar leaves space for the system’s buttons at any zoom, and stops dragging the window while a menu is open, but not for what is below it', async () => {
  const page = await openScene(import.meta.url, 'Frame', { size: { width: 1300, height: 800 } })
  const bar = page.locator('header')
  const region = () => bar.evaluate((element) => getComputedStyle(element).getPropertyValue('app-region'))
  // The zoom of 1.25 scales the 8 to 10 but must leave the 80 alone, so the tabs start at 90.
  expect((await page.getByText('Tabs').boundingBox())!.x).toBe(80 + 8 * 1.25)
  // The scene already contains a list box and a dialog below the bar, and neither may stop the
  // dragging.
  expect([await region(), await page.locator('[data-window-corner]').count()]).toEqual(['drag', 0])
  await page.getByText('Tabs').click()
  await expect.poll(region).toBe('no-drag')
  await page.keyboard.press('Escape')
  await expect.poll(region).toBe('drag')
})
