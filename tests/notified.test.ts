/*
 * Checks which desktop notifications a chat causes when a reply asks a question, when a reply
 * fails and when a background task waits for a permission. The tests go through notifyingChat,
 * which opens the app on the display started in beforeAll, puts a small notify-send program into
 * the app's home and sets notifications to Always. That program appends to a file, and the
 * returned notified function reads the file anew at each call, so the tests can poll it.
 */
import { existsSync, readFileSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { say } from './app/chat-app.ts'
import { sharedChatApp } from './app/shared-app.ts'
import { startDisplay } from './app/start-display.ts'
import type { App } from './app/run-app.ts'

const startingTask = (title: string) => {
  const activity = 'Handing out the work'
  // The quoted 'EOF' keeps the shell from expanding a $ or backticks in the title, so the title
  // reaches the command as written.
  return { tool: 'bash', input: { activity, explanation: activity, command: `tesselwick task new <<'EOF'\n${title}\nEOF` } }
}
const isOfTask = ({ text }: { text: string }) => text.includes('carrying on in the background while the conversation goes on without you')

/** Puts a program into the home that notes what the desktop is asked to show. Returns what it was, in order. */
async function noteNotifications({ home }: App): Promise<() => string[]> {
  const shown = path.join(home, 'notifications')
  await rm(shown, { force: true })
  await mkdir(path.join(home, 'bin'), { recursive: true })
  // A call with --wait among its arguments exits without leaving a line. Otherwise the empty loop
  // runs through the arguments until last holds the final one, and that is appended to the file:
  // of the arguments a, b and c, only c is noted.
  const program = `#!/bin/sh\ncase "$*" in *--wait*) exit 0 ;; esac\nfor last; do :; done\necho "$last" >> '${shown}'\necho 7\n`
  await writeFile(path.join(home, 'bin/notify-send'), program, { mode: 0o755 })
  // A missing file means that nothing was shown yet and gives an empty list. Entries are split at
  // line breaks, so a text of two lines would count as two.
  return () => (existsSync(shown) ? readFileSync(shown, 'utf8').trim().split('\n') : [])
}

/** There are only notifications while a click on them could show a window. */
let display = ''
beforeAll(async () => {
  const shown = await startDisplay()
  display = shown.name
  return shown.stop
})

/** Opens a chat in an app that notifies even while it is in front. Returns what the desktop was asked to show, in order. */
async function notifyingChat() {
  const chat = await sharedChatApp({ display })
  const { app, window } = chat
  const notified = await noteNotifications(app)
  await window.keyboard.press('Control+,')
  await window.getByRole('combobox', { name: 'Notify when tasks finish' }).click()
  await window.getByRole('option', { name: 'Always' }).click()
  await window.keyboard.press('Control+w')
  await window.getByRole('textbox', { name: 'New chat' }).click()
  return { ...chat, notified }
}

test('when a reply ends in a question, the person is notified of the question alone', async () => {
  const { notified, provider, window } = await notifyingChat()
  const questions = [{ question: 'Which day?', header: '', choices: [{ label: 'Monday' }, { label: 'Friday' }] }]
  provider.answer({ parts: ['I need one detail.', { tool: 'choose', input: { questions } }] })
  await say(window, 'Book the coach')
  await expect.poll(notified).toEqual(['Which day?'])
  // The poll above passes at the first match, when a second notification could still follow. The
  // pause gives it time to arrive before the list is compared again.
  await window.waitForTimeout(2000)
  expect(notified()).toEqual(['Which day?'])
})

test('of a reply that fails, the person is notified with the words of the chat’s row', async () => {
  const { notified, provider, window } = await notifyingChat()
  provider.answer({ status: 429, body: { error: { code: 'insufficient_quota' } } })
  await say(window, 'Book the hostel')
  await expect.poll(notified).toHaveLength(1)
  expect(notified()[0]).toContain('Your account has run out of credit')
  await window.getByText(notified()[0]).waitFor()
})

test('of a permission that a task waits for, the person is notified once, with its question and while other tasks go on', async () => {
  const { app, notified, provider, window } = await notifyingChat()
  const folder = path.join(app.home, 'Documents/Choir/Photos')
  await mkdir(folder, { recursive: true })
  const asking = { kind: 'folder', target: folder, reason: 'To see them', activity: 'Asking', explanation: 'Asking' }
  // Holds the letters task open until the test resolves it, so the photos task's question must be
  // notified while another task is still running.
  const written = Promise.withResolvers<void>()
  provider.answerWhen(
    (request) => isOfTask(request) && request.text.includes('Find the photos'),
    () => ({ parts: ['I look where the photos are.', { tool: 'ask_permission', input: asking }] }),
  )
  provider.answerWhen(
    (request) => isOfTask(request) && request.text.includes('Write the letters'),
    async () => (await written.promise, 'The letters are written.'),
  )
  provider.answer({ parts: ['I have both done.', startingTask('Find the photos'), startingTask('Write the letters')] })
  await say(window, 'Photos and letters')
  await window.getByRole('group', { name: 'Can Tesselwick use this folder?' }).waitFor()
  const question = ['Waiting for your OK to use Photos']
  await expect.poll(notified).toEqual(question)

  // Set before the letters task is released, so that the answer is ready when the chat goes on.
  provider.answer('Both letters are written.')
  written.resolve()
  await window.getByRole('region', { name: 'Messages' }).getByText('Both letters are written.').waitFor()
  await window.waitForTimeout(2000)
  expect(notified()).toEqual(question)
})
