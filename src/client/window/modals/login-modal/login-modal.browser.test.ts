/*
 * Drives the login dialog in a real browser page against scripted accounts. Each test opens the
 * `Closed` scene, asks for a sign-in under a name, and answers the pending request by hand, which
 * lets it act while the dialog is still waiting. The names collected in `completed` show which
 * callers were told of success, and how often. Most steps wait for visible text first, since the
 * page reacts to an answer asynchronously.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'
import type { LoginModalProps } from '../../../common/modals/login-modal.ts'
import type { ScriptedAccounts } from '../../../common/providers/connect-button/scripted-accounts.fixture.ts'

/**
 * Has to match what the scenes file assigns to `globalThis`, because the casts below switch off
 * any check between the two.
 */
type Scene = typeof globalThis & {
  accounts: Pick<ScriptedAccounts, 'answer' | 'asked' | 'change'>
  completed: string[]
  open: (name: string, props?: LoginModalProps) => void
  pressBack: () => void
}
/**
 * The callback runs inside the page and can't see this file's variables. `evaluate` passes a
 * single argument, so the name and props travel as one tuple.
 */
const open = (page: Page, name: string, props?: LoginModalProps) =>
  page.evaluate(([given, options]) => (globalThis as Scene).open(given, options), [name, props] as const)
const answer = (page: Page, ...given: Parameters<ScriptedAccounts['answer']>) =>
  page.evaluate((args) => (globalThis as Scene).accounts.answer(...args), given)
/**
 * This is a copy made at the time of the call, so a test has to wait for the dialog's reaction
 * before reading it.
 */
const completed = (page: Page) => page.evaluate(() => (globalThis as Scene).completed)
const pressBack = (page: Page) => page.evaluate(() => (globalThis as Scene).pressBack())
const asked = (page: Page) => page.evaluate(() => (globalThis as Scene).accounts.asked)

test('only the sign-in dialog that replaced another one is told about the sign-in, once', async () => {
  const page = await openScene(import.meta.url, 'Closed')
  await open(page, 'first', { tesselwickOnly: true })
  const dialog = page.getByRole('dialog', { name: 'Log in to Tesselwick' })
  await dialog.getByRole('button', { name: 'Continue with Google' }).click()
  await dialog.getByText('Finish signing in with Google in your browser').waitFor()
  // Replaces the first request while its sign-in is still waiting in the browser.
  await open(page, 'second', { tesselwickOnly: true })
  await answer(page, 'tesselwick', 'signed-in')
  await page.getByText('Signed in to Tesselwick').waitFor()
  await dialog.waitFor({ state: 'detached' })
  // Comparing the whole list proves both that `first` wasn't told and that `second` was told once.
  expect(await completed(page)).toEqual(['second'])
})

test('a refused sign-in says so and stays, one closed while it waits is canceled, and the next starts over', async () => {
  const page = await openScene(import.meta.url, 'Closed')
  await open(page, 'it', { tesselwickOnly: true, reason: 'dictation' })
  const button = page.getByRole('button', { name: 'Continue with Google' })
  await button.click()
  await answer(page, 'tesselwick', 'declined')
  await page.getByText('You didn’t finish signing in.').waitFor()
  // Measured before and during the wait: the button's changing label must not change its width.
  const width = async () => (await page.getByRole('dialog').getByRole('button').first().boundingBox())?.width
  const before = await width()
  await button.click()
  await page.getByRole('button', { name: 'Cancel' }).waitFor()
  expect(await width()).toBe(before)
  // Closes the dialog with the sign-in still unanswered.
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await open(page, 'it', { tesselwickOnly: true, reason: 'dictation' })
  await button.waitFor()
  // The refusal belonged to the earlier opening and must not show up in the new one.
  expect(await page.getByText('You didn’t finish').count()).toBe(0)
  await page.getByRole('button', { name: 'Not now' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  // Neither Escape nor "Not now" counts as getting what was asked for.
  expect(await completed(page)).toEqual([])

  // Once the login dialog is gone, the shortcut guide must open and back must close that instead.
  await page.keyboard.press('?')
  await page.getByRole('dialog', { name: 'Keyboard shortcuts' }).waitFor()
  await pressBack(page)
  await page.getByRole('dialog').waitFor({ state: 'detached' })
})

test('an account can be connected by keyboard alone, and canceling while its plan is checked changes nothing', async () => {
  const page = await openScene(import.meta.url, 'Closed')
  await open(page, 'it')
  const dialog = page.getByRole('dialog', { name: 'Add a provider' })
  await dialog.getByRole('button', { name: 'Continue with ChatGPT' }).press('Enter')
  await dialog.getByText('Finish signing in with ChatGPT in your browser').waitFor()
  await answer(page, 'chatgpt', { outcome: 'signed-in', account: { id: 'a1' } })
  await dialog.getByText('Checking your ChatGPT plan').waitFor()
  // Presses whatever Tab reaches, without naming it, so the test also covers the order of focus.
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await dialog.getByRole('button', { name: 'Continue with ChatGPT' }).waitFor()
  // The answer to the canceled check arrives late and must not connect anything.
  await answer(page, 'check', { outcome: { kind: 'ready' } })
  expect(await page.getByText('Connected your').count()).toBe(0)

  // Using the plan was switched off, so the next try is for the same account.
  await dialog.getByRole('button', { name: 'Continue with ChatGPT' }).press('Enter')
  // Here the sign-in works but the plan can't be used, so the dialog offers another try.
  await answer(page, 'chatgpt', { outcome: 'plan-off', account: { id: 'a2' } })
  await dialog.getByText('Tesselwick can’t use your ChatGPT plan yet').waitFor()
  await dialog.getByRole('button', { name: 'Try again' }).press('Enter')
  await answer(page, 'chatgpt', { outcome: 'signed-in', account: { id: 'a2' } })
  await dialog.getByText('Checking your ChatGPT plan').waitFor()
  await answer(page, 'check', { outcome: { kind: 'ready' }, modelName: 'GPT-9' })
  await page.getByText('Connected your ChatGPT account').waitFor()
  // The account is already connected, so leaving with back still counts as completed.
  await pressBack(page)
  await dialog.waitFor({ state: 'detached' })
  expect(await completed(page)).toEqual(['it'])
  // The fourth entry is the retry and carries `a2`, while the first and third were fresh sign-ins
  // without an account. The canceled check for `a1` stays on the list because it had been asked.
  expect(await asked(page)).toEqual([
    ['chatgpt', {}],
    ['check', { accountId: 'a1', provider: 'chatgpt' }],
    ['chatgpt', {}],
    ['chatgpt', { accountId: 'a2' }],
    ['check', { accountId: 'a2', provider: 'chatgpt' }],
  ])

  // A plan whose usage is exhausted still counts as connected.
  await open(page, 'later')
  await dialog.getByRole('button', { name: 'Continue with ChatGPT' }).press('Enter')
  await answer(page, 'chatgpt', { outcome: 'signed-in', account: { id: 'a3' } })
  await dialog.getByText('Checking your ChatGPT plan').waitFor()
  // The caller is told here as well, after the two remaining steps.
  await answer(page, 'check', { outcome: { kind: 'out-of-usage' } })
  await dialog.getByRole('button', { name: 'Keep going' }).press('Enter')
  await dialog.getByRole('button', { name: 'Skip' }).press('Enter')
  await dialog.waitFor({ state: 'detached' })
  // The list grows across openings in the same page, so `it` is still there from before.
  expect(await completed(page)).toEqual(['it', 'later'])
})
