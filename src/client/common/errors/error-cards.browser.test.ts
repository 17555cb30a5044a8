/*
 * Opens the error scenes in a browser and checks, for a screen, an overlay and a whole window,
 * that the failure shows its card and that the card's buttons lead out of it. The scenes keep
 * failing until a test calls `mend` on the window, so the order of mending and retrying matters.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

/**
 * Includes the messages that the scenes throw on purpose, among them both entries of the thrown
 * list.
 */
const expectedErrors = /The list is gone|The shell is gone|and a text|Error: |%o|The above error/

test('a failing screen does not affect the rest of the window, and offers ways to continue', async () => {
  const page = await openScene(import.meta.url, 'Screens', { expectedErrors })
  await page.getByRole('link', { name: 'Broken' }).click()
  const card = page.getByRole('alert')
  expect(await card.getByRole('heading').textContent()).toBe('Couldn’t show “Activity”')
  // The details start collapsed, so the message must not be found before the button is pressed.
  expect(await card.getByText('The list is gone').count()).toBe(0)
  await card.getByRole('button', { name: 'Error details' }).click()
  // The thrown list has two entries. The error shows its message, cause and stack, while the plain
  // text has only itself to show.
  expect(await card.getByRole('listitem').allInnerTexts()).toEqual([
    expect.stringMatching(/^The list is gone\s+the disk\s+Error: /),
    'and a text',
  ])

  // The history began at “/start”, so this must return there and not follow the link's own target
  // “/”, which would show “Home”.
  await card.getByRole('link', { name: 'Go back' }).click()
  await page.getByText('The start').waitFor()

  await page.getByRole('link', { name: 'Broken' }).click()
  await card.waitFor()
  // Without this the retry would throw again and the card would stay.
  await page.evaluate(() => (window as unknown as { mend(): void }).mend())
  await card.getByRole('button', { name: 'Try again' }).click()
  await page.getByText('The list', { exact: true }).waitFor()
  expect(await card.count()).toBe(0)

  // The navigation has no link called “Home”, so the one clicked next belongs to the card for an
  // unknown address.
  await page.getByRole('link', { name: 'Nowhere' }).click()
  await page.getByRole('link', { name: 'Home' }).click()
  await page.getByText('Home', { exact: true }).waitFor()
})

test('a failing overlay does not affect the screens, and can be tried again', async () => {
  const page = await openScene(import.meta.url, 'SmallRoom', { expectedErrors })
  await page.getByRole('heading', { name: 'Couldn’t show this' }).waitFor()
  // This text stands beside the failed part, so it shows that the failure went no further.
  expect(await page.getByText('The window', { exact: true }).count()).toBe(1)
  await page.evaluate(() => (window as unknown as { mend(): void }).mend())
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByText('The list', { exact: true }).waitFor()
})

test('a window that fails as a whole says so, and can be reloaded', async () => {
  const page = await openScene(import.meta.url, 'WholeWindow', { expectedErrors })
  expect(await page.getByRole('heading', { level: 1 }).textContent()).toBe('This window stopped working')
  // The wait starts before the click, or a fast reload could be over before anyone listens.
  const loaded = page.waitForEvent('load')
  await page.getByRole('button', { name: 'Reload' }).click()
  await loaded
})
