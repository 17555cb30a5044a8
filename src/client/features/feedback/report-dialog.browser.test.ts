/*
 * Drives the `Reports` scene in a browser and checks both what the person sees and what the page
 * asks of its scripted server. Each test opens a new scene, so nothing carries over between tests.
 * Within a test, `answer` changes how the scene's handlers reply and `calls` returns the requests
 * they recorded. Both go through globals of the page, so a reply has to be set before the click
 * that leads to the request.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

type Answers = { hasService: boolean; refusal: string; saved: string }
const expectedErrors = /The list is gone|%o|Couldn’t/
/**
 * Changes the scene's object in place, because its handlers read that object at each request.
 * Fields left out of `given` keep their value.
 */
const answer = (page: Page, given: Partial<Answers>) =>
  page.evaluate((next) => void Object.assign((globalThis as unknown as { answers: Answers }).answers, next), given)
/**
 * `splice(0)` empties the log while reading it, so each read returns just the calls since the one
 * before.
 */
const calls = (page: Page) => page.evaluate(() => (globalThis as unknown as { calls: [string, Record<string, unknown>][] }).calls.splice(0))

test('a report of an error is sent as it was shown, by keyboard alone, and only once', async () => {
  const page = await openScene(import.meta.url, 'Reports', { expectedErrors })
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  await page.getByRole('button', { name: 'Send a report' }).focus()
  await press('Enter', 'Tab')
  // A comment of blanks counts as none: the report expected below has no `note`.
  await page.getByLabel('Comments').fill('  ')
  await press('Tab', 'Enter')
  // Kept to compare with the `details` that are sent, which must be the text the person saw.
  const shown = await page.getByRole('region', { name: 'Details' }).textContent()
  await press('Tab', 'Tab', 'Space')
  await answer(page, { refusal: 'The report wasn’t accepted (500).' })
  await press('Tab', 'Tab', 'Enter')
  await page.getByText('Couldn’t send your report').waitFor()
  // An empty refusal makes the handler succeed, so the second attempt goes through.
  await answer(page, { refusal: '' })
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByText('Thanks, we got your report.').waitFor()
  await page.getByRole('button', { name: 'Report sent' }).waitFor()

  // One description serves both attempts. Anything sent beyond them would land in `more`.
  const [described, first, again, ...more] = await calls(page)
  expect(described).toEqual(['describe', { surface: 'window-error' }])
  const report = {
    automatic: false,
    details: shown,
    events: [],
    fingerprint: 'f',
    kind: 'error',
    surface: 'window-error',
    title: 'TypeError: The list is gone',
  }
  expect([first, again]).toEqual(Array(2).fill(['send', { alwaysSend: true, report }]))
  expect(more).toEqual([])
  // Errors are now reported automatically, so this one has been sent.
  await page.evaluate(() => (globalThis as unknown as { sendAutomatically(): void }).sendAutomatically())
  // The button can still take the focus because it is marked with `aria-disabled` and not
  // `disabled`. Enter must then neither open a dialog nor send anything.
  await page.getByRole('button', { name: 'Report sent' }).focus()
  await press('Enter')
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
  expect(await calls(page)).toEqual([])
})

test('with the person’s permission an error is sent automatically, and a failed one can be sent by hand', async () => {
  const page = await openScene(import.meta.url, 'Reports', { expectedErrors })
  await answer(page, { refusal: 'We couldn’t be reached' })
  await page.evaluate(() => (globalThis as unknown as { sendAutomatically(): void }).sendAutomatically())
  const sent: [string, Record<string, unknown>][] = []
  // `push` returns the new length, so the calls add up across polls even though each read empties
  // the log. If the first poll finds `describe` and the next finds `send`, the results are 1 and
  // then 2.
  await expect.poll(async () => sent.push(...(await calls(page))), { interval: 20 }).toBe(2)
  expect(sent[1]).toMatchObject(['send', { report: { automatic: true, surface: 'window-error' } }])
  // The button has this name only while nothing was sent. A refused automatic report must not turn
  // it into “Report sent”.
  await page.getByRole('button', { name: 'Send a report' }).click()
  await page.getByRole('dialog').waitFor()
})

test('a crash shows its stored details, and a condition asks for the person’s description first', async () => {
  const page = await openScene(import.meta.url, 'Reports', { expectedErrors })
  const dialog = page.getByRole('dialog')
  await page.getByRole('button', { name: 'Condition' }).click()
  // The typing below goes to whatever has the focus, so the test waits until the field has it.
  await expect.poll(() => page.getByLabel('Comments').evaluate((field) => field === document.activeElement)).toBe(true)
  expect(await dialog.getByRole('checkbox').count()).toBe(0)
  await page.keyboard.type('It asks each time')
  await dialog.getByRole('button', { name: 'Send', exact: true }).click()
  await page.getByText('Thanks, we got your report.').waitFor()
  // `toMatchObject` also compares the length of arrays, so these are the only two calls.
  expect(await calls(page)).toMatchObject([
    ['describe', { condition: 'sandbox-off', surface: 'sandbox-off' }],
    ['send', { alwaysSend: false, report: { note: 'It asks each time', title: 'No sandbox' } }],
  ])

  await answer(page, { hasService: true, saved: '' })
  await page.getByRole('button', { name: 'Crash' }).click()
  await dialog.getByRole('heading', { name: 'Tesselwick quit unexpectedly' }).waitFor()
  // The text typed for the condition must not appear in the next report.
  expect(await page.getByLabel('Comments').inputValue()).toBe('')
  await page.getByRole('button', { name: 'Show details' }).click()
  // The error's text has 319 characters, so this fails if the line grows with its text instead of
  // being cut off within the dialog.
  const error = await page.getByRole('button', { name: 'No place is called' }).boundingBox()
  const frame = await dialog.boundingBox()
  expect(error!.x + error!.width).toBeLessThan(frame!.x + frame!.width)
  await dialog.getByRole('button', { name: 'Send', exact: true }).click()
  await expect.poll(() => dialog.count()).toBe(0)
  // There is no `describe` here, because a stored crash brings its own details.
  expect(await calls(page)).toMatchObject([
    ['send', { pending: 'crash:1', report: { fingerprint: 'crash:1', kind: 'crash', surface: 'crash' } }],
  ])
})

test('without a service the report becomes a file, and the dialog says what to do with it', async () => {
  const page = await openScene(import.meta.url, 'Reports', { expectedErrors })
  await answer(page, { hasService: false, saved: '' })
  await page.getByRole('button', { name: 'Crash' }).click()
  const dialog = page.getByRole('dialog')
  const save = dialog.getByRole('button', { name: 'Save as a file…' })
  await save.click()
  // With an empty `saved` the handler returns null, as if no place was chosen. The dialog has to
  // stay open for the second click.
  await expect.poll(async () => (await calls(page)).length).toBe(1)
  await answer(page, { saved: '/home/sam/report.json' })
  await save.click()
  // The dialog names just the last part of the path.
  await dialog.getByText('Attach “report.json” to a message').waitFor()
  await dialog.getByRole('button', { name: 'Open Thunderbird' }).waitFor()
})
