/*
 * Sends scripted model replies through the running app and checks that its chat and inbox can
 * still show them. The first reply joins a table, deeply nested markup and a plain sentence; the
 * second holds a picture. The same chat is then read in the window that the restart returns, so
 * the replies also have to survive being stored and drawn again.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { connectProvider, restart, say, startChatApp } from './app/chat-app.ts'

const transcript = (window: Page) => window.locator('[data-app-tab-active] [data-slot=message-scroller-content]')
const inbox = (window: Page) => window.getByRole('complementary', { name: 'Inbox' })

/**
 * The empty line at its end closes the table, so the part sent after it isn't taken for another
 * row.
 */
const PRICES = `| Model | Price | What the testers say of it |
| --- | --- | --- |
| Lumen Air | € 1,149 | Quiet, light and bright enough for the train |

`
/** As deep as a model gets before its loop is noticed and cut off. */
const DEEP = `${'> '.repeat(2000)}\n\n${'<b>'.repeat(1500)}\n\n`

/**
 * The picture is inside the URL itself, so showing it needs no network.
 */
const MAP = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="900" height="600"><path d="M0 0h900v600H0"/></svg>')}`

test('a chat in which the model lost itself stays open, also after a restart', async () => {
  const { app, provider, window } = await startChatApp()
  await connectProvider(window, provider)
  provider.answer({ parts: [PRICES, DEEP, 'That was odd.'] })
  await say(window, 'What do they cost?')
  await transcript(window).getByText('That was odd.').waitFor()
  // The list names what the reply shows.
  await inbox(window).getByText('Model · Price · What the testers say of it').waitFor()
  provider.answer(`They cost € 1,149.\n\n![The shops](${MAP})`)
  await say(window, 'Once more, please')
  await transcript(window).getByText('They cost € 1,149.').waitFor()
  // A picture in a reply opens large, and one key puts it away.
  await transcript(window).getByRole('button', { name: 'The shops' }).click()
  await window.getByRole('dialog', { name: 'The shops' }).getByRole('img', { name: 'The shops' }).waitFor()
  await window.keyboard.press('Escape')
  await window.getByRole('dialog').waitFor({ state: 'detached' })

  const { window: again } = await restart(app)
  await inbox(again).getByRole('button', { name: 'Spring tour' }).click()
  await transcript(again).getByText('That was odd.').waitFor()
  await transcript(again).getByText('They cost € 1,149.').waitFor()
  // The table must come back as real cells, not as its text with bars.
  expect(await transcript(again).getByRole('cell', { name: 'Lumen Air' }).isVisible()).toBe(true)
})
