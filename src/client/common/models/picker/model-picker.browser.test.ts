/*
 * Tests the model picker in a real browser, mostly by keyboard, against named scenes that set up
 * different connections. The helpers read the page as a person would see it: the options, the
 * highlighted one and where the focus is. What the chat tried to send is read from a list of calls
 * on the page's global object. Since the page updates asynchronously, changing values are polled
 * or waited for, and a plain expect follows only once the page has settled.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

/**
 * Reads at once without waiting, so callers poll it. Text from the two lines of a row runs
 * together, as in "Sonata 5For everyday work".
 */
const options = (page: Page) => page.getByRole('option').allTextContents()
const lit = (page: Page) => page.locator('[role=option][data-selected=true]').innerText()
/**
 * Each entry is a name followed by its arguments, such as "send" and the text.
 */
const calls = (page: Page) => page.evaluate(() => (globalThis as unknown as { calls: unknown[] }).calls)
/**
 * Compares with the active element, because a visible field doesn't have to be the one that
 * receives typing.
 */
const hasKeyboard = (page: Page) => page.getByRole('textbox', { name: 'Message' }).evaluate((field) => field === document.activeElement)

test('the keyboard alone can browse the providers, find a model, select it and return to writing', async () => {
  const page = await openScene(import.meta.url, 'Several')
  await page.getByRole('textbox', { name: 'Message' }).click()
  await page.keyboard.type('Hello')
  await page.getByRole('button', { name: 'Model: Sonata 5' }).click()
  await expect.poll(() => options(page)).toEqual(['Sonata 5For everyday work', 'Opus 5', 'Show all'])
  expect(await lit(page)).toContain('Sonata 5')

  // From Sonata 5, two steps down pass Opus 5 and reach "Show all", which Enter then opens.
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.getByText('Replaced by Opus 5').waitFor()
  // A restricted model stays in the list, disabled, with the reason as its second line.
  const restricted = page.getByRole('option', { name: 'Fable 1' })
  expect(await restricted.getAttribute('aria-disabled')).toBe('true')
  expect(await restricted.innerText()).toContain('Needs a larger plan')

  // The arrows switch the provider only while the search field is empty, so this part has to come
  // before typing.
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('ArrowRight')
  await page.getByText('OpenAI doesn’t accept the key.').waitFor()
  await page.keyboard.press('ArrowRight')
  await page.getByText('Asking Server in the cellar…').waitFor()
  await page.keyboard.press('ArrowRight')
  await expect.poll(() => options(page)).toEqual(['Auto'])

  // Searches across providers: the place shown just before listed nothing but Auto.
  await page.keyboard.type('router 11')
  await expect.poll(() => lit(page)).toBe('Router 11')
  // The exact match comes first, so one step down leads to Router 110.
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Model: Router 110' }).waitFor()
  await expect.poll(() => hasKeyboard(page)).toBe(true)
  // Shows that the cursor is back at the end of the text: the words must join to "Hello there".
  await page.keyboard.type(' there')
  await page.keyboard.press('Enter')
  // A single call also proves that pressing Enter in the list never sent the message.
  expect(await calls(page)).toEqual([['send', 'Hello there']])
})

test('after a model was chosen from the focused button, the message has the focus', async () => {
  const page = await openScene(import.meta.url, 'Several')
  // Focuses the button directly, so the message field has not had the focus before. The picker
  // must move it there and not just restore it.
  await page.getByRole('button', { name: 'Model: Sonata 5' }).focus()
  await page.keyboard.press('Enter')
  await expect.poll(() => lit(page)).toContain('Sonata 5')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Model: Opus 5' }).waitFor()
  await expect.poll(() => hasKeyboard(page)).toBe(true)
})

test('a search shows the best hundred results, and says if there are none', async () => {
  const page = await openScene(import.meta.url, 'FarDown')
  await page.getByRole('button', { name: 'Model: Router 295' }).click()
  // The selected model is visible, even though it isn't in the short list.
  await expect.poll(() => lit(page)).toBe('Router 295')
  expect(await page.getByRole('option', { name: 'Router 295' }).isVisible()).toBe(true)
  // The scene has more matches than the limit, so the count stops at exactly 100.
  await page.keyboard.type('router')
  await expect.poll(async () => (await options(page)).length).toBe(100)
  // Adds to the text already typed, which makes the search "router xyz".
  await page.keyboard.type(' xyz')
  await page.getByText('No models match “router xyz”').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('combobox').waitFor({ state: 'detached' })
})

test('a message that the chat’s model cannot answer is kept, and the notice above it offers a way to continue', async () => {
  const page = await openScene(import.meta.url, 'Gone')
  const message = page.getByRole('textbox', { name: 'Message' })
  await message.click()
  await page.keyboard.type('Hello')
  const note = page.getByRole('alert')
  await note.getByText('ChatGPT isn’t connected anymore, so GPT 6 isn’t available').waitFor()
  // This attempt must be refused: the notice changes to "Not sent", the text stays and no call is
  // recorded.
  await page.keyboard.press('Enter')
  await note.getByText('Not sent. ChatGPT isn’t connected anymore').waitFor()
  expect(await message.innerText()).toContain('Hello')
  expect(await calls(page)).toEqual([])
  await note.getByRole('button', { name: 'Switch to Auto' }).click()
  await note.waitFor({ state: 'detached' })
  // Nothing is typed again, so this sends the text that was kept, now that the model has been
  // switched.
  await page.keyboard.press('Enter')
  expect(await calls(page)).toEqual([['send', 'Hello']])
})

test('without any provider, the button for adding one has the focus', async () => {
  const page = await openScene(import.meta.url, 'Nothing')
  await page.getByRole('button', { name: 'Model: Choose a model' }).click()
  // Looks inside the dialog only, so a button of the same name elsewhere on the page can't match.
  const add = page.getByRole('dialog').getByRole('button', { name: 'Add a provider' })
  await expect.poll(() => add.evaluate((button) => button === document.activeElement)).toBe(true)
})
