/*
 * Drives the 'Providers' scene in a browser page to check the ChatGPT and Claude account rows,
 * then checks the Claude status text by calling its function directly. The scene puts scripted
 * accounts on the page's globalThis: tests push new account states with change, settle calls the
 * UI is waiting on with answer, and read recorded sign-in requests from asked. Each step waits for
 * its visible effect before the next one, because the UI reacts asynchronously to pushed states.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../../tests/browser/open-scene.ts'
import type { ScriptedAccounts } from '../../../../common/providers/connect-button/scripted-accounts.fixture.ts'
import { describe as lineOf } from './claude-status-line.ts'

/**
 * Types the page's globalThis for callbacks that run inside the page.
 */
type Scene = typeof globalThis & { accounts: Pick<ScriptedAccounts, 'answer' | 'asked' | 'change'> }
/**
 * The state goes in as an argument, since Playwright serializes the callback and it can't close
 * over variables of the test.
 */
const change = (page: Page, state: Parameters<ScriptedAccounts['change']>[0]) =>
  page.evaluate((next) => (globalThis as Scene).accounts.change(next), state)
const row = (page: Page, text: string) => page.getByRole('dialog').getByRole('listitem').filter({ hasText: text })

test('the person can sign in again to an account whose plan is not allowed yet, only to that one, and sign out of it', async () => {
  const page = await openScene(import.meta.url, 'Providers')
  await change(page, {
    chatgpt: [
      { id: 'a1', label: 'robin@example.com', state: 'signed-in', plan: 'plus' },
      { id: 'a2', label: 'work@example.com', state: 'plan-disabled' },
    ],
  })
  const work = row(page, 'work@example.com')
  await work.getByRole('button', { name: 'More for work@example.com' }).click()
  // The exact list also proves that 'Turn off' is missing, which the menu offers just for accounts
  // that are signed in.
  await expect.poll(() => page.getByRole('menuitem').allTextContents()).toEqual(['Add another account', 'Sign out…'])
  await page.keyboard.press('Escape')
  await work.getByRole('button', { name: 'Allow plan use' }).click()
  // While the app waits, the waiting text replaces the line that holds the email, so the row has
  // to be found by that text instead.
  const waiting = row(page, 'Finish signing in with ChatGPT in your browser')
  await waiting.getByRole('button', { name: 'Cancel' }).click()
  await work.getByRole('button', { name: 'Allow plan use' }).waitFor()
  // A single entry with a2's id shows that the sign-in was bound to this account, and that neither
  // opening the menu nor cancelling asked for another.
  expect(await page.evaluate(() => (globalThis as Scene).accounts.asked)).toEqual([['chatgpt', { accountId: 'a2' }]])

  await work.getByRole('button', { name: 'More for work@example.com' }).click()
  await page.getByRole('menuitem', { name: 'Sign out…' }).click()
  // An exact name keeps this from matching longer names that contain the same words.
  await page.getByRole('button', { name: 'Sign out', exact: true }).click()
  // While the question covers the rows, they can't be found by their role.
  await row(page, 'robin@example.com').waitFor()
  await work.waitFor({ state: 'detached' })
  expect(await row(page, 'robin@example.com').count()).toBe(1)
})

test('a Claude sign-in accepts the code from another device, and shows the usage of the plan', async () => {
  const page = await openScene(import.meta.url, 'Providers')
  await page.getByRole('button', { name: 'Continue with Claude' }).click()
  await change(page, { claude: { kind: 'signed-out', signingIn: true, signInLink: 'https://claude.test/sign-in' } })
  const code = page.getByLabel(/^Signing in on another device/)
  await code.fill('bad')
  await page.keyboard.press('Enter')
  const refusal = page.getByRole('alert').filter({ hasText: 'isn’t the one from the page' })
  await refusal.waitFor()
  // A refused code is cleared, so the next one can be typed straight away.
  expect(await code.inputValue()).toBe('')
  // Claude Code creates a new link for the next code.
  await change(page, { claude: { kind: 'signed-out', signingIn: true } })
  // Without a link the copy button stays in place but disabled, until the next state brings a new
  // link.
  await page.getByRole('button', { name: 'Copy link', disabled: true }).waitFor()
  await change(page, { claude: { kind: 'signed-out', signingIn: true, signInLink: 'https://claude.test/again' } })
  await page.getByRole('button', { name: 'Copy link', disabled: false }).waitFor()
  // The refusal has to outlast the change of link, or the person wouldn't learn why a new code is
  // needed.
  expect(await refusal.count()).toBe(1)
  // 99.6 is rounded to the '100% used' expected below. The window has no reset time, so no
  // 'Resets' text may appear.
  await change(page, {
    claude: { kind: 'signed-in', plan: 'max' },
    usage: [{ label: '5-hour', used: 99.6 }],
  })
  // The signed-in state arrives before the sign-in call is answered. Answering it starts the plan
  // check, which the next answer settles.
  await page.evaluate(() => (globalThis as Scene).accounts.answer('claude', { status: { kind: 'signed-in' } }))
  await page.getByText('Checking your Claude plan').waitFor()
  await page.evaluate(() => (globalThis as Scene).accounts.answer('check', { outcome: { kind: 'no-plan' } }))
  await page.getByText('Your Claude account doesn’t have a paid plan').waitFor()
  // This status has no email, so the row's line is just the plan name.
  await row(page, 'Max').getByText('100% used').waitFor()
  expect(await page.getByText('Resets').count()).toBe(0)
})

// Pairs a status with its expected line. Several statuses carry two facts at once to pin down
// which one wins: a failed install is hidden for a signed-in account, for example, but shown when
// nothing is installed.
test.for([
  [
    { kind: 'signed-out', finishing: true, install: { state: 'downloading', received: 1, total: 0 } },
    'Getting Claude Code ready, 0% done.',
  ],
  [{ kind: 'signed-out', finishing: true, signingIn: true }, 'Connecting your Claude account.'],
  [{ kind: 'signed-in', email: 'robin@example.com', plan: 'max' }, 'robin@example.com · Max'],
  [{ kind: 'signed-in' }, ''],
  [{ kind: 'signed-in', plan: 'max', install: { state: 'failed', failed: 'The disk is full.' } }, 'Max'],
  [
    { kind: 'not-installed', canInstall: true, install: { state: 'failed', failed: 'The disk is full.' } },
    'Claude Code didn’t install: The disk is full.',
  ],
  [{ kind: 'signed-out', expired: true }, 'You’re signed out. Continue with Claude to sign in again.'],
] as const)('the Claude account’s line shows the current action, then its state: %o', ([status, line]) => {
  expect(lineOf(status)).toBe(line)
})
