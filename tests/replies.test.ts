/*
 * Takes whole replies through the app with a scripted provider: one with absurdly deep nesting,
 * one cut at the length limit, a finished one at rest, and one that is refused. The tests queue
 * answers, ask a question in the chat and then read the transcript, the inbox or the requests that
 * reached the provider. They share one app, so the test that removes the provider has that app
 * ended afterwards. The test at rest counts style recalculations through the browser’s debugging
 * protocol instead of comparing pictures.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { answerAsides, say } from './app/chat-app.ts'
import { endKept, restartShared, sharedChatApp } from './app/shared-app.ts'
import { startProvider } from './provider/start-provider.ts'

const transcript = (window: Page) => window.locator('[data-app-tab-active] [data-slot=message-scroller-content]')
const inbox = (window: Page) => window.getByRole('complementary', { name: 'Inbox' })

const PRICES = `| Model | Price | What the testers say of it |
| --- | --- | --- |
| Lumen Air | € 1,149 | Quiet, light and bright enough for the train |

`
/** As deep as a model gets before its loop is noticed and stopped. */
const DEEP = `${'> '.repeat(2000)}\n\n${'<b>'.repeat(1500)}\n\n`

/**
 * The address carries the picture itself, so nothing has to be fetched. Encoding also removes the
 * spaces, which would end the address in Markdown.
 */
const MAP = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="900" height="600"><path d="M0 0h900v600H0"/></svg>')}`

/** After the last click or key press, the caret blinks for ten seconds. */
const COMES_TO_REST_MS = 12_000
const LOOKED_AT_MS = 6000

/** How often the page has been drawn so far, for any reason. */
async function drawings(window: Page): Promise<number> {
  const session = await window.context().newCDPSession(window)
  await session.send('Performance.enable')
  const { metrics } = await session.send('Performance.getMetrics')
  await session.detach()
  // A missing metric becomes NaN, which is not less than any number, so the comparison in the test
  // fails instead of passing unnoticed.
  return metrics.find(({ name }) => name === 'RecalcStyleCount')?.value ?? NaN
}

test('a chat in which the model got stuck in a loop stays usable, even after a restart', async () => {
  const { provider, window } = await sharedChatApp()
  // The deep part stands between the table and the last sentence, so the test can look for
  // something on both sides of it, now and after the restart.
  provider.answer({ parts: [PRICES, DEEP, 'That was odd.'] })
  await say(window, 'What do they cost?')
  await transcript(window).getByText('That was odd.').waitFor()
  // The list describes what the reply shows.
  await inbox(window).getByText('Model · Price · What the testers say of it').waitFor()
  provider.answer(`They cost € 1,149.\n\n![The shops](${MAP})`)
  await say(window, 'Once more, please')
  await transcript(window).getByText('They cost € 1,149.').waitFor()
  // A picture in a reply opens in large, and one key closes it.
  await transcript(window).getByRole('button', { name: 'The shops' }).click()
  await window.getByRole('dialog', { name: 'The shops' }).getByRole('img', { name: 'The shops' }).waitFor()
  await window.keyboard.press('Escape')
  await window.getByRole('dialog').waitFor({ state: 'detached' })

  const { window: again } = await restartShared()
  await inbox(again).getByRole('button', { name: 'Spring tour' }).click()
  await transcript(again).getByText('That was odd.').waitFor()
  await transcript(again).getByText('They cost € 1,149.').waitFor()
  await expect.poll(() => transcript(again).getByRole('cell', { name: 'Lumen Air' }).isVisible()).toBe(true)
})

test('a reply that was cut at the provider’s limit goes on as one text, in the middle of a table and of a sentence', async () => {
  const { provider, window } = await sharedChatApp({ title: 'Prices' })
  // Both cut parts end within a word, and the answer after each begins with that word in full:
  // “Lumen Pr” is followed by “Pro”. Merely joining them would give “Lumen PrPro” and “light
  // enoenough”.
  provider.answer(
    { parts: ['Here is what they cost.\n\n| Model | Price |\n| --- | --- |\n| Lumen Air | € 1,149 |\n| Lumen Pr'], stop: 'length' },
    { parts: ['Pro | € 1,890 |\n\nThe first one is light eno'], stop: 'length' },
    'enough for the train.',
  )
  await say(window, 'What do they cost?')
  await transcript(window).getByText('The first one is light enough for the train.', { exact: true }).waitFor()
  // Headings have the role columnheader, so just the two body rows are listed. Four cells in this
  // order mean that the cut neither split the table nor left half a name in it.
  expect(await transcript(window).getByRole('cell').allTextContents()).toEqual(['Lumen Air', '€ 1,149', 'Lumen Pro', '€ 1,890'])
  await inbox(window).getByText('Here is what they cost.').waitFor()
  // Without its last word, which the model writes again.
  const [, second, third] = provider.requests.filter(({ body, text }) => body.tools && text.includes('What do they cost?'))
  expect(second.text).toMatch(/\| Lumen (?!Pr)/)
  // second and third are the requests that follow the first and the second cut. Requests without
  // tools or without the question were filtered out before counting.
  expect(second.text).toContain('finish that before anything else')
  // Matches where “is light ” stands without the cut “eno” behind it.
  expect(third.text).toMatch(/is light (?!eno)/)
})

test('an idle finished chat is not redrawn, and nothing in it moves', async () => {
  const { provider, window } = await sharedChatApp()
  provider.answer('It has a room for five.')
  await say(window, 'And the hostel?')
  await window.getByText('It has a room for five.').first().waitFor()
  await wait(COMES_TO_REST_MS)
  // The count includes all drawing before this point, so the test compares two readings six
  // seconds apart. Up to three drawings in between are accepted.
  const before = await drawings(window)
  await wait(LOOKED_AT_MS)
  // The times in the inbox may change in the meantime.
  expect((await drawings(window)) - before).toBeLessThan(4)
  // Animations on another timeline, such as those driven by scrolling, are left out, since they
  // don’t advance with time.
  const moving = await window.evaluate(
    () => document.getAnimations().filter(({ playState, timeline }) => playState === 'running' && timeline === document.timeline).length,
  )
  expect(moving).toBe(0)
})

test('a provider that refuses can be fixed from the failed reply, and a chat without one says so at the reply box', async () => {
  const { provider, window } = await sharedChatApp()
  // The test leaves the app without a provider.
  onTestFinished(endKept)
  const messages = window.getByRole('region', { name: 'Messages' })
  provider.answer({ status: 401, body: { error: { message: 'Who are you?' } } })
  await say(window, 'Who comes along?')
  await messages.getByText('“Who are you?”').waitFor()

  const other = await startProvider()
  onTestFinished(() => other.stop())
  answerAsides(other)
  await messages.getByRole('button', { name: 'Open provider settings' }).click()
  const providers = window.getByRole('dialog', { name: 'Providers' })
  await providers.getByLabel('Base URL').fill(`${other.address}/v1`)
  await window.keyboard.press('Enter')
  await providers.getByText('It works').waitFor()
  await providers.getByRole('button', { name: 'Close' }).click()
  // This answer is set on the second provider alone, so seeing it shows that the retry went to the
  // new address.
  other.answer('Three come.')
  await messages.getByRole('button', { name: 'Try again' }).click()
  await messages.getByText('Three come.').waitFor()

  // Without exact, Playwright accepts part of a name in upper or lower case, so “Open provider
  // settings” would match as well.
  await window.getByRole('button', { name: 'Settings', exact: true }).click()
  await window.getByRole('dialog').getByRole('button', { name: 'Providers', exact: true }).click()
  await providers.getByRole('button', { name: 'More for Ollama' }).click()
  await window.getByRole('menuitem', { name: 'Remove…' }).click()
  await window.getByRole('button', { name: 'Remove', exact: true }).click()
  await providers.getByText('No provider is connected yet.').waitFor()
  await providers.getByRole('button', { name: 'Close' }).click()
  await window.getByText('Ollama isn’t connected anymore, so Model Large isn’t available').waitFor()
  await expect.poll(() => window.getByRole('button', { name: 'Add a provider' }).count()).toBe(1)
})
