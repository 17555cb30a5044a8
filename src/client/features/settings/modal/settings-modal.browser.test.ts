/*
 * Drives the Settings dialog in a real browser through scenes whose RPC calls are answered inside
 * the page. A test opens a scene by its export name and then sends the dialog to a target by
 * running a call to the global `open` that the scene provides. Checks poll where the interface
 * settles later and read once where the value must already be right. Covered are search by words
 * and by meaning, keyboard use, links to a row, narrow layouts, and logging out without a loaded
 * account.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

/**
 * Gives source text and makes no call itself: `page.evaluate` runs the string in the page, where
 * `open` exists. JSON is enough because targets are plain data.
 */
const open = (target: object) => `open(${JSON.stringify(target)})`

test('settings are found by their words, by their page, and by meaning if the words find nothing', async () => {
  const page = await openScene(import.meta.url, 'Closed')
  await page.evaluate(open({ kind: 'page', tab: 'General' }))
  const field = page.getByRole('combobox', { name: 'Search settings' })
  await expect.poll(() => field.evaluate((element) => element === document.activeElement)).toBe(true)
  // The text of a result is its title directly followed by its page, so `WorkProviders` is “Work”
  // on the page Providers. A result that is itself a page has no second part.
  const found = () => page.getByRole('option').allTextContents()

  // These keys go to whatever has the focus, so the wait for the field above must come first.
  await page.keyboard.type('provid')
  // Accounts that can't be signed in to here aren't found.
  await expect.poll(found).toEqual(['Providers', 'Add a providerProviders', 'WorkProviders'])
  // The first result is lit at the start. Two steps down light the third, “Work”, and Enter opens
  // its row.
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  await page.getByRole('dialog', { name: 'Providers' }).getByRole('button', { name: 'Edit Work' }).waitFor()
  expect(await field.inputValue()).toBe('')

  // Other words for a setting, and the kind of a connection that has its own name.
  await field.fill('dark mode')
  await expect.poll(found).toEqual(['ThemeGeneral'])
  // After keyboard use, the focus continues in the row.
  await field.press('Enter')
  const theme = page.getByRole('tab', { name: 'System' })
  await expect.poll(() => theme.evaluate((element) => element === document.activeElement)).toBe(true)
  await field.fill('api key')
  await expect.poll(found).toEqual(['Add a providerProviders'])
  await field.fill('feedback')
  await expect.poll(found).toEqual(['Ask for feedbackGeneral'])

  await field.fill('night colours')
  await expect.poll(found).toEqual(['ThemeGeneral'])
  // A single entry shows that the earlier searches were answered from words alone and never
  // reached the decision service.
  expect(await page.evaluate('asked')).toEqual(['night colours'])

  // Escape first clears the search, and then closes Settings.
  await field.press('Escape')
  expect(await page.getByRole('dialog').count()).toBe(1)
  await field.press('Escape')
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
})

test('a link highlights its row every time, even if Settings is already open elsewhere', async () => {
  const page = await openScene(import.meta.url, 'Closed')
  await page.evaluate(open({ kind: 'page', tab: 'Providers' }))
  await page.getByRole('dialog', { name: 'Providers' }).waitFor()
  const flashes = () =>
    page.evaluate(
      () =>
        document
          .querySelector('[data-setting=zoom]')
          ?.getAnimations()
          .map(({ startTime }) => Number(startTime)) ?? [],
    )
  await page.evaluate(open({ kind: 'row', mark: 'zoom', tab: 'General' }))
  await expect.poll(flashes).toHaveLength(1)
  const [first] = await flashes()
  // The target has the same content but is a new object, which is how the dialog tells a repeated
  // link from another render.
  await page.evaluate(open({ kind: 'row', mark: 'zoom', tab: 'General' }))
  await expect.poll(async () => (await flashes())[0]).toBeGreaterThan(first)

  await page.evaluate(open({ kind: 'page', tab: 'Account' }))
  // A row that is wider than the page would have to be scrolled.
  const account = page.locator('[data-slot=settings-page]')
  await account.getByRole('button', { name: 'Log out' }).waitFor()
  expect(await account.evaluate((shown) => shown.scrollWidth - shown.clientWidth)).toBe(0)

  // If the row of pages is wider than the window, it scrolls to the current one.
  await page.setViewportSize({ width: 560, height: 480 })
  await page.evaluate(open({ kind: 'page', tab: 'Storage' }))
  const up = page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Storage' })
  // The window is 560 wide, so a left edge below 500 means the button has been scrolled into it.
  // Without a box the value is Infinity, and polling goes on.
  await expect.poll(async () => ((await up.boundingBox())?.x ?? Infinity) < 500).toBe(true)
})

test('a person can log out even if their account can’t be loaded', async () => {
  const page = await openScene(import.meta.url, 'AccountUnreachable')
  await page.evaluate(open({ kind: 'page', tab: 'Account' }))
  const problem = page.getByText('Couldn’t load your account')
  await problem.waitFor()
  await page.getByRole('button', { name: 'Log out' }).click()
  // The first click only opens the confirmation, so the second one has to be looked up inside the
  // alert dialog.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Log out' }).click()
  await expect.poll(() => problem.count()).toBe(0)
})
