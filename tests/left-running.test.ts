/*
 * Checks what a program that an agent left in the background can still reach once the turn of its
 * chat is over. Scripted answers run shell commands against a page that the test serves itself,
 * and the test follows them through files in the work folder or through the requests that the site
 * received. In both tests a first turn starts the program, a pause shows that it gets nowhere, and
 * a second turn shows what works again.
 */
import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { serveSite } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import { expect, onTestFinished, test } from 'vitest'
import { say } from './app/chat-app.ts'
import { sharedChatApp } from './app/shared-app.ts'

// What a program may do that an agent has left running, once nobody looks.

const shell = (command: string) => ({ tool: 'bash', input: { activity: 'Working', explanation: 'Working', command } })
const IN_TURNS = 'The browser answers it only during a turn: stay with `fg`, or hand it to a task with `--job`.'

test('a program that an agent left running sees pages while the chat is in a turn, and none of them afterwards', async () => {
  const site = await serveSite((_request, response) => response.end('<title>Bank</title><input type="text" autofocus>'))
  onTestFinished(() => void site.stop())
  const { app, provider, window } = await sharedChatApp()
  // Each round asks for the page and, in two ways, for the windows. The files heard and listed
  // only grow, so cutting them at an earlier length leaves what is new; rounds is overwritten and
  // holds just the latest number.
  const listens = `while sleep 0.3; do
  agent-browser eval 'document.title + ": " + document.querySelector("input").value' >> heard 2>&1
  tesselwick window list >> listed 2>&1
  python3 -c 'import tesselwick; print(tesselwick.call("window.list"))' >> listed 2>&1
  echo "$((++n))" > rounds
done &`
  const written = (name: string) =>
    globSync(`.tesselwick/work/*/*/${name}`, { cwd: app.home })
      .map((file) => readFileSync(path.join(app.home, file), 'utf8'))
      .join('')
  let told = ''
  // The last answer is held back until the loop has seen the page, which keeps the turn open for
  // that long.
  provider.answer({ parts: [shell(`agent-browser open ${site.address}/bank`)] }, { parts: [shell(listens)] }, async ({ text }) => {
    told = text
    await expect.poll(() => written('heard'), { timeout: 10_000 }).toContain('Bank: ')
    await expect.poll(() => written('listed'), { timeout: 10_000 }).toContain("'title': 'Bank'")
    return 'It runs.'
  })
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Open my bank')
  await window.getByRole('region', { name: 'Messages' }).getByText('It runs.').waitFor()
  expect(told).toContain(IN_TURNS)

  await expect.poll(() => written('heard'), { timeout: 9_000 }).toContain(`agent-browser: ${IN_TURNS}`)
  const before = { heard: written('heard').length, listed: written('listed').length, rounds: Number(written('rounds')) }
  // At least three more rounds prove that the loop is alive. Without them, its silence about the
  // page could simply mean that it had died.
  await expect.poll(() => Number(written('rounds')), { timeout: 9_000 }).toBeGreaterThan(before.rounds + 2)
  expect(written('heard').slice(before.heard)).not.toContain('Bank')
  expect(written('listed').slice(before.listed)).not.toMatch(/Bank|\/bank/)

  // In another turn, it goes on where it was once the agent takes it back.
  const after = written('heard').length
  // A new turn alone isn't enough: during these three seconds the program still sees nothing, and
  // only fg gives it the page back.
  provider.answer(
    { parts: [shell('sleep 3')] },
    () => {
      expect(written('heard').slice(after)).not.toContain('Bank')
      expect(written('listed').slice(before.listed)).not.toMatch(/Bank|\/bank/)
      return { parts: [shell('fg bg_1 --timeout 3000; kill bg_1')] }
    },
    'It is over.',
  )
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await say(window, 'And now?')
  await window.getByRole('region', { name: 'Messages' }).getByText('It is over.').waitFor()
  expect(written('heard').slice(after)).toContain('Bank: ')
}, 120_000)

test('what it has begun in a page ends with the turn, and doesn’t hold up the agent in the next one', async () => {
  const site = await serveSite((_request, response) => response.end('<title>Bank</title>'))
  onTestFinished(() => void site.stop())
  const { provider, window } = await sharedChatApp()
  // The fetch makes each check of the condition visible to the site, and the comma expression
  // always gives false, so the wait can't succeed and would go on for 600 seconds.
  const looks = `agent-browser open ${site.address}/bank; agent-browser wait --fn "(fetch('/look'), false)" --timeout 600000 &`
  const count = () => site.asked.filter((asked) => asked === '/look').length
  provider.answer({ parts: [shell(looks)] }, () =>
    expect
      .poll(count)
      .toBeGreaterThan(3)
      .then(() => 'It waits.'),
  )
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Open my bank')
  const messages = window.getByRole('region', { name: 'Messages' })
  await messages.getByText('It waits.').waitFor()
  // What the page was asked just before may still arrive.
  await window.waitForTimeout(500)
  const before = count()
  await window.waitForTimeout(2000)
  // The answer depends on what the command returned, so the sentence in the chat shows whether the
  // agent reached the page.
  provider.answer({ parts: [shell('agent-browser get title')] }, ({ text }) =>
    text.includes('"content":"Bank') ? 'It is your bank.' : 'I can’t see it.',
  )
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await say(window, 'And now?')
  await messages.getByText('It is your bank.').waitFor()
  // Not one more request, neither in the two seconds between the turns nor during the second one.
  expect(count()).toBe(before)
})
