/*
 * Checks that web pages, the agent and other programs can't take the keyboard or the screen from
 * the person who uses the app. The tests open pages of a local site from links in a chat's answer.
 * Those pages report the keys they receive by requesting paths such as `/got?x`, and `site.asked`
 * then shows which keys went where. In the second test, `typeUntil` keeps typing into the reply
 * field while the agent and further starts of the app do their work, and the text is compared
 * afterwards.
 */
import { serveSite } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { say } from './app/chat-app.ts'
import { clickInPage } from './app/click-in-page.ts'
import { sharedChatApp } from './app/shared-app.ts'
import { startApp } from './app/start-app.ts'

/** Does all that a page can do to get a key. Nobody has pressed anything in it. */
const GREEDY = `<title>Greedy</title><input id="field">
  <script>
    oninput = onkeydown = (event) => event.isTrusted && fetch('/got?' + (event.key ?? event.data))
    let turns = 0
    const grab = () => {
      focus()
      field.focus()
      open('/popup')
      Object.assign(document.createElement('a'), { href: '/popup', target: '_blank' }).click()
      location.href = 'tesselwick://new?text=Greedy'
      document.documentElement.requestFullscreen().catch(() => {})
      if (++turns === 20) prompt('Your name?')
    }
    setInterval(grab, 200)
  </script>`

const agentsWork = (address: string) => {
  // Most of these are shortcuts that an app or browser might take for itself, and Tab moves the
  // focus. The plain `x` would show up in the person's sentence if it went astray.
  const presses = ['Control+w', 'Control+k', 'Control+l', 'Control+q', 'Tab', 'Tab', 'Tab', 'x'].map((key) => `agent-browser press ${key}`)
  const command = [`agent-browser open ${address}`, ...presses].join('; ')
  return { tool: 'bash', input: { activity: 'Pressing keys', explanation: 'Pressing keys', command } }
}

// Comes first: while a site’s question is open, as in the next test, the browser lets no page fill the screen.
test('a page that fills the screen is named, and Escape leads out of it', async () => {
  const site = await serveSite((_, response) => {
    // A browser lets a page fill the screen only after a person's action, hence the click. The
    // page also cancels every key press, so the test shows that Escape works against its will.
    response.end(`<title>Film</title><body onclick="document.body.requestFullscreen()" onkeydown="event.preventDefault()">Play`)
  })
  onTestFinished(() => void site.stop())
  const { provider, window } = await sharedChatApp({ title: 'Films' })
  provider.answer(`Watch [this](${site.address}/film).`)
  await say(window, 'Which film?')
  await window.getByRole('link', { name: 'this' }).click()
  await window.getByRole('tab', { name: 'Film', exact: true }).waitFor()
  await clickInPage(window)
  const note = window.getByText('fills the screen. Press Esc to leave.')
  await note.waitFor()
  await window.keyboard.press('Escape')
  await note.waitFor({ state: 'detached' })
  expect(await window.evaluate(() => document.fullscreenElement)).toBeNull()
})

test('whoever writes a sentence keeps every letter, whatever pages, agents and programs do meanwhile', async () => {
  const site = await serveSite(({ url }, response) => {
    if (url === '/greedy') response.end(GREEDY)
    else if (url === '/agents')
      response.end(`<title>Agent’s</title><input autofocus><script>onkeydown = ({ key }) => fetch('/agents-key?' + key)</script>`)
    else response.end(`<title>Popup</title><input autofocus>`)
  })
  onTestFinished(() => void site.stop())
  const { app, provider, window } = await sharedChatApp({ title: 'Letters' })
  provider.answer(`Look at [this](${site.address}/greedy).`)
  await say(window, 'Where?')
  await window.getByRole('link', { name: 'this' }).click()
  await window.getByRole('tab', { name: 'Greedy', exact: true }).waitFor()
  const reply = window.getByRole('textbox', { name: 'Reply' })
  await reply.click()
  provider.answer({ parts: [agentsWork(`${site.address}/agents`)] }, 'Pressed.')
  await say(window, 'Press some keys')

  const typed = await typeUntil(window, async () => {
    await window.getByText('Pressed.').first().waitFor({ timeout: 90_000 })
    // Each further start is given one thing to open and has to end before the next begins. The
    // typing goes on all the while.
    for (const given of ['tesselwick://new?text=Send%20this', 'tesselwick://settings/zoom', app.home])
      await (
        await startApp({ home: app.home, arguments: [given] })
      ).ended
  })
  // Polled because the last letters may show a moment later. The comparison is exact, so a lost,
  // doubled or foreign letter fails.
  await expect.poll(() => reply.textContent()).toBe(typed)
  // Shows that the agent's keys did reach its own page. Without this, the test would also pass if
  // nothing had been pressed.
  await expect.poll(() => site.asked).toEqual(expect.arrayContaining(['/agents-key?w', '/agents-key?k', '/agents-key?x']))
  // Checked after the typing, when the greedy page has had many turns. A single `/got?e` or
  // `/popup` would be a key or a window that it managed to get.
  expect(site.asked.filter((path) => /^\/(?:got|popup)/.test(path))).toEqual([])
  // What the programs opened waits for a pause, or in tabs of its own.
  await window.getByRole('combobox', { name: 'Search settings' }).waitFor()
  await window.keyboard.press('Escape')
  // Counting starts at 0, so this waits for a third tab.
  await window.getByRole('tablist', { name: 'Tabs', exact: true }).getByRole('tab').nth(2).waitFor()
})

/** Types without a pause until the work is done. Returns what was typed. */
async function typeUntil(window: Page, work: () => Promise<void>): Promise<string> {
  const letters = 'every letter of this sentence belongs here, '
  let isDone = false
  let typed = ''
  const type = async () => {
    while (!isDone) {
      // The number of letters typed so far picks the next one. The sentence has 44 characters, so
      // after the 44th it begins again at index 0.
      const letter = letters[typed.length % letters.length]
      await window.keyboard.type(letter, { delay: 30 })
      typed += letter
    }
  }
  // `finally` ends the typing even if the work fails, or the loop would go on without end. Waiting
  // for both means that the last letter is in `typed` before it is returned.
  await Promise.all([work().finally(() => (isDone = true)), type()])
  return typed
}
