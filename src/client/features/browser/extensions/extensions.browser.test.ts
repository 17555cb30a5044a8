/*
 * Runs the Extensions scene in a browser and checks both what is on the screen and which calls the
 * components make. The scene's handlers record their calls in a global array, which the calls
 * helper reads and empties in one go, so a check sees only what was recorded since the last read.
 * The scene's other globals play the events that would come from the main process: a focused
 * window, an emptied list, a question asked or settled.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'
import type { ExtensionQuestion, ExtensionQuestionNews } from '../../../../shared/browser/extensions.ts'

type Scene = { calls: unknown[]; comeBack: () => void; removeAll: () => void; tell: (news: ExtensionQuestionNews) => void }
/**
 * Returns a handle, because the scene's functions can't be copied out of the page. Tests call them
 * through evaluate, inside the page.
 */
const scene = (page: Page) => page.evaluateHandle(() => globalThis as unknown as Scene)
/**
 * The array is emptied in place, since the scene's handlers keep pushing to that same one.
 */
const calls = (page: Page) => page.evaluate(() => (globalThis as unknown as Scene).calls.splice(0))
const id = (letter: string) => letter.repeat(32)

test('four extensions have their buttons above a page, and the menu contains the other running ones', async () => {
  const page = await openScene(import.meta.url, 'Extensions')
  await page.getByRole('button', { name: 'Passwords', exact: true }).waitFor()
  const buttons = await page.locator('button[id]').evaluateAll((all) => all.map((button) => [button.id, button.ariaLabel]))
  // The pattern keeps ids made of one character 32 times, which leaves out the page's other
  // buttons. The order is by name, not by id: the scene gives e, f and g to Maps, Words and Clock.
  expect(buttons.filter(([one]) => /^(.)\1{31}$/.test(one ?? ''))).toEqual([
    [id('g'), 'Clock'],
    [id('e'), 'Maps'],
    [id('b'), 'Notes'],
    [id('a'), 'Passwords'],
  ])
  // Passwords has a desktop app, so a recheck is sent on loading. The page and the row each use
  // the hook and may each send one, hence a check for containing rather than for equality.
  await expect.poll(() => calls(page)).toContainEqual(['recheck', {}])
  await (await scene(page)).evaluate((one) => one.comeBack())
  await expect.poll(() => calls(page)).toContainEqual(['recheck', {}])

  await page.locator(`#${id('e')}`).click()
  await page.getByRole('button', { name: 'Extensions', exact: true }).click()
  const items = page.getByRole('menuitem')
  // Weather isn't pinned, and Words is the fifth pinned one by name. Reader is missing because it
  // is turned off.
  await expect.poll(() => items.allTextContents()).toEqual(['Weather', 'Words', 'Manage extensions', 'Chrome Web Store'])
  await page.getByRole('menuitem', { name: 'Words' }).click()
  // The position depends on the window, so only its type is checked.
  const at = { x: expect.any(Number), y: expect.any(Number) }
  const heard: unknown[] = []
  await expect
    .poll(async () => {
      // Reading empties the record. If one attempt saw the first press and the next attempt the
      // second, neither alone would match, so the results are collected.
      heard.push(...(await calls(page)))
      return heard
    })
    .toEqual([
      ['press', { at, id: id('e'), targetId: 'page' }],
      ['press', { at, id: id('f'), targetId: 'page' }],
    ])
  await page.locator(`#${id('g')}`).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Remove from this row' }).click()
  // The button is still there, because the scene only records the unpinning and leaves its list as
  // it was.
  await page.locator(`#${id('g')}`).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Manage extensions' }).click()
  expect(await calls(page)).toEqual([
    ['pinned', { id: id('g'), pinned: false }],
    ['open', '/extensions'],
  ])
})

test('the Extensions screen says what each one is waiting for, and only removes one after a question', async () => {
  const page = await openScene(import.meta.url, 'Extensions')
  const row = (name: string) => page.getByRole('region', { name })
  // The numbers belong to the text because aria-hidden hides them from assistive technology but
  // not from textContent.
  await expect
    .poll(() => row('Passwords').getByRole('listitem').allTextContents())
    .toEqual(['1Open Vault', '2Allow Tesselwick there', '3Come back here'])
  // Drops what was recorded while the page loaded, so the later check starts from an empty record.
  await calls(page)
  await row('Passwords').getByRole('button', { name: 'Open Vault' }).click()
  expect(await row('Notes').getByRole('listitem').allTextContents()).toEqual(['See which pages you visit'])
  await row('Notes').getByRole('button', { name: 'Allow and update' }).click()
  await row('Reader').getByRole('switch').click()
  await row('Reader').getByRole('button', { name: 'More for Reader' }).click()
  await page.getByRole('menuitem', { name: 'Remove…' }).click()
  // There is no remove call yet, as the menu entry only opens the question. Rechecks are filtered
  // out because their timing isn't part of this test.
  expect((await calls(page)).filter((call) => (call as string[])[0] !== 'recheck')).toEqual([
    ['open app', { id: id('a') }],
    ['update', { id: id('b'), version: '2.0' }],
    ['enabled', { enabled: true, id: id('c') }],
  ])
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click()
  await expect.poll(() => calls(page)).toEqual([['remove', { id: id('c') }]])

  await page.getByLabel('Add by address').fill(id('h'))
  await page.keyboard.press('Enter')
  // The scene's add handler throws for any input, and its message follows the form's own words.
  await page.getByRole('alert').filter({ hasText: 'Couldn’t add it. the store has no package for it' }).waitFor()
  // Needed because the recorded remove call didn't shorten the scene's list.
  await (await scene(page)).evaluate((one) => one.removeAll())
  await page.getByText('Nothing is installed yet. Anything you add from the Chrome Web Store shows up here.').waitFor()
})

test('a question lists what an extension could do, and disappears once another window has answered', async () => {
  const page = await openScene(import.meta.url, 'Extensions')
  const tell = async (news: ExtensionQuestionNews) => (await scene(page)).evaluate((one, next) => one.tell(next), news)
  const question: ExtensionQuestion = { askId: 'one', kind: 'add', name: 'Notes', icon: null, lines: ['See which pages you visit'] }
  const dialog = page.getByRole('alertdialog')
  await tell({ type: 'asked', question })
  await dialog.getByRole('heading', { name: 'Add “Notes”?' }).waitFor()
  expect(await dialog.getByRole('listitem').allTextContents()).toEqual(['See which pages you visit'])
  await calls(page)
  await tell({ type: 'settled', askId: 'one' })
  await dialog.waitFor({ state: 'detached' })
  // A question settled elsewhere closes without an answer from this window.
  expect(await calls(page)).toEqual([])
  // With a kind other than add, the button reads “Allow”. The new askId tells this question from
  // the settled one.
  await tell({ type: 'asked', question: { ...question, askId: 'two', kind: 'allow-more' } })
  await dialog.getByRole('button', { name: 'Allow' }).click()
  await dialog.waitFor({ state: 'detached' })
  await tell({ type: 'asked', question: { ...question, askId: 'three' } })
  // Keys only count once the question could be read.
  await expect.poll(() => dialog.getAttribute('aria-disabled')).toBe(null)
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  // Exactly one entry for question two shows that the close after “Allow” isn't also sent as a no.
  // Escape gives the no for question three.
  expect(await calls(page)).toEqual([
    ['answer', { allow: true, askId: 'two' }],
    ['answer', { allow: false, askId: 'three' }],
  ])
})
