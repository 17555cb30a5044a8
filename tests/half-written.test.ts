import { serveSite } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { say } from './app/chat-app.ts'
import { sharedChatApp } from './app/shared-app.ts'

const shell = (command: string) => ({ tool: 'bash', input: { activity: 'Looking', explanation: 'Looking', command, yieldMs: 120_000 } })

/** Shows another ticket without loading a page, as most ticket systems do. The reply box is gone then. */
const TICKETS = `<title>Tickets</title><body style="margin: 0"><div id="view"><textarea id="reply" style="height: 200px"></textarea></div>
  <button id="next" onclick="view.textContent = 'Another ticket'">Next</button>
  <script>setInterval(() => fetch('/shows?' + encodeURIComponent(view.textContent || reply.value)).catch(() => {}), 100)</script>`
const REPLY = 'Dear Ann, we can send you another one on Monday if that is early enough'

/** Writes into the field at the top of the visible page. */
async function writeInPage(window: Page, words: string): Promise<void> {
  const place = (await window.getByRole('region', { name: 'Page' }).boundingBox())!
  await window.mouse.click(place.x + 40, place.y + 40)
  await expect.poll(() => window.evaluate(() => document.activeElement?.matches('[data-guest]'))).toBe(true)
  await window.keyboard.type(words)
}

const answered = (window: Page, words: string) => window.getByRole('region', { name: 'Messages' }).getByText(words).waitFor()

test('an agent leaves a half-written reply alone, unless it was asked to work on just that', async () => {
  const views: string[] = []
  const site = await serveSite(({ url = '' }, response) => {
    if (url.startsWith('/shows?')) views.push(decodeURIComponent(url.slice(7)))
    response.end(url === '/tickets' ? TICKETS : '')
  })
  onTestFinished(() => void site.stop())
  const { provider, window } = await sharedChatApp({ title: 'Tickets' })
  /** What the agent's calls answered, the latest last. */
  const told = () => {
    const { body } = provider.requests.findLast(({ text }) => text.includes('"role":"tool"'))!
    const messages = body.messages as { content: unknown; role: string }[]
    return messages.filter(({ role }) => role === 'tool').map(({ content }) => JSON.stringify(content))
  }
  provider.answer(`See [the tickets](${site.address}/tickets).`)
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Where are the tickets?')
  await window.getByRole('link', { name: 'the tickets' }).click()
  await window.getByRole('tab', { name: 'Tickets', exact: true }).waitFor()

  // Nothing was written there yet.
  const theirTab = `agent-browser tab $(agent-browser tab list | grep -o 't[0-9]*\\] Tickets' | cut -d']' -f1)`
  provider.answer({ parts: [shell(`${theirTab} && agent-browser click '#next' && sleep 1 && agent-browser reload`)] }, 'There is another.')
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await say(window, 'Is there another one?')
  await answered(window, 'There is another.')
  expect(views).toContain('Another ticket')
  await writeInPage(window, REPLY)
  await expect.poll(() => views.at(-1)).toBe(REPLY)

  // The person has long paused when the agent comes.
  const ways = [`click '#next'`, 'press Tab', `eval "document.querySelector('#next').click()"`, 'snapshot -i']
  provider.answer(
    { parts: [shell(ways.map((words) => `echo "== next"; sleep 1; agent-browser ${words} 2>&1`).join('\n'))] },
    'I have looked.',
  )
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await say(window, 'Which tickets are open?')
  await answered(window, 'I have looked.')
  const [, ...refused] = told().at(-1)!.split('== next')
  const isRefused = expect.stringContaining('“Dear Ann, we can send you') as unknown
  expect(refused).toEqual([isRefused, isRefused, isRefused, expect.stringContaining('Next') as unknown])
  expect(views.at(-1)).toBe(REPLY)

  provider.answer({ parts: [shell(`agent-browser click '#next'`)] }, { parts: [shell(`agent-browser click '#next'`)] }, 'It is gone.')
  await say(window, 'Throw my reply away')
  await answered(window, 'It is gone.')
  await expect.poll(() => views.at(-1)).toBe('Another ticket')
  expect(told().slice(-2)).toEqual([isRefused, expect.stringContaining('Done')])
})
