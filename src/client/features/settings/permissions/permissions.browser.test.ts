/*
 * Drives the Permissions scene in a real browser and checks two things: what the page shows and
 * which requests it sends. The scene answers the requests itself and logs most of them in a global
 * `calls` array, which the first test reads back after each action. That test is one long
 * sequence: later steps rely on the focus, closed lists and logged calls that earlier ones leave
 * behind, so reordering them changes what is tested. The second test opens its own scene and swaps
 * the data under the page.
 */
import { expect, test } from 'vitest'
import { hasKeyboard } from '../../../../../tests/browser/has-keyboard.ts'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

const HOME = '/Users/sam'

test('levels can be set and folders removed by keyboard alone, and a folder that macOS blocks says so', async () => {
  const page = await openScene(import.meta.url, 'Permissions')
  // Reads the log anew from the page each time. A key press or click can finish before its request
  // is logged, so the checks poll this instead of reading it once.
  const calls = () => page.evaluate(() => Reflect.get(globalThis, 'calls') as unknown[])
  const access = (name: string) => page.getByRole('combobox', { name: `Access for ${name}` })
  await access('Documents').waitFor()
  // The order matters too: Tour comes right after Documents, the place it lies in, and the home
  // folder goes by its last path part, “sam”. The scene's `output` place gets no combobox.
  expect(await page.getByRole('combobox').evaluateAll((all) => all.map((each) => each.getAttribute('aria-label')))).toEqual(
    ['Documents', 'Tour', 'Passwords and keys', 'Projects', 'sam', 'Mail'].map((name) => `Access for ${name}`),
  )
  await access('Tour').focus()
  await page.keyboard.press('Enter')
  await hasKeyboard(page.getByRole('listbox'))
  // End reaches the last option, which removes the folder, and one step up is “never”. A new
  // option at the end of the list would break both key sequences.
  await page.keyboard.press('End')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  await expect.poll(calls).toEqual([['setFolderLevel', { level: 'never', path: `${HOME}/Documents/Tour` }]])
  // Without this wait, the next Enter could land in the list that is still closing.
  await page.getByRole('listbox').waitFor({ state: 'detached' })
  // Nothing is focused again here, so this also proves that closing the list gives the focus back
  // to Tour's combobox.
  await page.keyboard.press('Enter')
  await hasKeyboard(page.getByRole('listbox'))
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  await expect.poll(async () => (await calls()).at(-1)).toEqual(['removeFolder', { path: `${HOME}/Documents/Tour` }])

  await page.getByText('This folder isn’t there right now. If it comes back, it’s still closed.').waitFor()
  await page.getByText('The folder that was here can’t be found. If you moved it, choose it again').waitFor()
  // Only for places that are open to the agent. The home folder is, for reading.
  await page.getByText('Your Mac is blocking this.').waitFor()
  // The scene reports two blocked paths, Tour and the home folder, but one message is expected.
  expect(await page.getByText('Your Mac is blocking this.').count()).toBe(1)
  await page.getByRole('button', { name: 'Open System Settings' }).click()
  await expect.poll(async () => (await calls()).at(-1)).toEqual(['openPrivacySettings', { pane: 'FilesAndFolders' }])
  await page.getByText('sudo sysctl -w kernel.unprivileged_userns_clone=1', { exact: true }).waitFor()
  await page.getByRole('switch', { name: 'Run programs without a sandbox' }).click()
  await expect.poll(async () => (await calls()).at(-1)).toEqual(['sandbox', { enabled: true }])

  // Access can be removed even for a chat that is no longer in the list.
  await page.getByText('Plan the choir’s tour').waitFor()
  await page.getByRole('button', { name: 'Remove access to .editorrc' }).click()
  await expect.poll(async () => (await calls()).at(-1)).toEqual(['takeBack', { chatId: 'gone', path: `${HOME}/.editorrc` }])

  // Closing a place names what it took from chats and projects.
  await page.getByRole('listbox').waitFor({ state: 'detached' })
  await access('Documents').press('Enter')
  await page.getByRole('option', { name: 'Not allowed' }).click()
  await page.getByText('This ended what chats and projects were allowed to do in “Taxes” and “Lease”.').waitFor()
  await page.getByRole('button', { name: 'Undo' }).click()
  // The id is the one that the scene returned when Documents was closed.
  await expect.poll(async () => (await calls()).at(-1)).toEqual(['undoClosing', { id: 'one' }])

  // Documents already has a level, as a place.
  const add = page.getByRole('button', { name: 'Add folder…' })
  await add.click()
  await add.click()
  await expect.poll(async () => (await calls()).at(-1)).toEqual(['setFolderLevel', { level: 'ask', path: `${HOME}/Songs` }])
  // The first click picks Documents and the second Songs. With `undoClosing` directly before the
  // Songs call, picking Documents can't have sent anything that the scene logs.
  expect((await calls()).at(-2)).toMatchObject(['undoClosing', {}])
})

test('unreadable permissions are reported, and a reset restores the page', async () => {
  const page = await openScene(import.meta.url, 'Permissions')
  await page.getByRole('combobox').first().waitFor()
  await page.evaluate('damage()')
  await page.getByText('Couldn’t read your permissions').waitFor()
  await page.getByRole('button', { name: 'Reset permissions…' }).click()
  // Names match by substring unless `exact` is set, so “Reset” alone would also fit “Reset
  // permissions…”.
  await page.getByRole('button', { name: 'Reset', exact: true }).click()
  await page.getByRole('combobox', { name: 'Access for Documents' }).waitFor()
  await expect.poll(() => page.getByRole('alertdialog').count()).toBe(0)
})
