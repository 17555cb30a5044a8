/*
 * Ends the running app at chosen moments, starts it again and checks through the window what the
 * person gets back. The tests look at the app's files from outside to learn that a state has been
 * reached, then send the signal; killWhen joins both steps and hands back the restarted app.
 * Scripted answers are queued on the provider before the message or click that uses them, and the
 * same provider serves the runs after a restart. Locators belong to one window, so they are made
 * anew for each run.
 */
import { globSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { answerAsides, openNewTab, say } from './app/chat-app.ts'
import type { App } from './app/run-app.ts'
import { restartShared, sharedChatApp } from './app/shared-app.ts'

const transcript = (window: Page) => window.locator('[data-app-tab-active] [data-slot=message-scroller-content]')
const inbox = (window: Page) => window.getByRole('complementary', { name: 'Inbox' })
const filesOf = ({ workspaceFolder }: App, pattern: string) => globSync(path.join(workspaceFolder, '.tesselwick', pattern))

/** Kills the app as soon as a condition is true. */
async function killWhen(app: App, holds: () => boolean) {
  // Nothing else in the test may run in between.
  for (const end = Date.now() + 10_000; !holds() && Date.now() < end;) await new Promise(setImmediate)
  // The loop asks once per turn of the event loop and gives up after ten seconds. This check tells
  // the two ways out apart, so the app isn't killed in a state that the test didn't want.
  expect(holds()).toBe(true)
  // SIGKILL can't be handled, so nothing is saved on the way out: the next start finds what was on
  // disk by now.
  process.kill(app.pid, 'SIGKILL')
  return restartShared()
}

test('a killed app loses no text, says what was unfinished, and continues with one click', async () => {
  const { provider, ...first } = await sharedChatApp()

  // The chat exists, but its first message doesn't yet.
  await first.window.getByRole('textbox', { name: 'New chat' }).click()
  await first.window.keyboard.type('Who sings?')
  await expect
    .poll(() =>
      filesOf(first.app, 'drafts/*/*.md')
        .map((file) => readFileSync(file, 'utf8'))
        .join(),
    )
    .toContain('Who sings?')
  // Pressed only once the draft file holds the words, because the kill right after it may come
  // before they are saved anywhere else.
  await first.window.keyboard.press('Enter')
  const second = await killWhen(first.app, () => filesOf(first.app, 'chats/*').length > 0)
  const box = second.window.getByRole('textbox', { name: 'New chat' })
  // The text is in the box or, if there was no time to save the tab's address, among the unsent drafts. For a moment it can be in both.
  await second.window.locator('[data-slot=new-chat]').getByText('Who sings?').first().click()
  await expect.poll(() => box.textContent()).toBe('Who sings?')
  expect(
    await inbox(second.window)
      .getByRole('button', { name: /New chat|Who sings/ })
      .count(),
  ).toBe(0)
  provider.answer('Ann sings.')
  await box.press('Enter')
  await transcript(second.window).getByText('Ann sings.').waitFor()

  // The message is saved, but the agent hasn't started.
  await second.window.getByRole('textbox', { name: 'Reply' }).click()
  await say(second.window, 'Who plays?')
  const isWritten = () => filesOf(second.app, 'chats/*/ses_*.jsonl').some((file) => readFileSync(file, 'utf8').includes('Who plays?'))
  const third = await killWhen(second.app, isWritten)
  // Queued only after the kill, so these words can only come from the run that the click on Go on
  // starts.
  provider.answer('Ben plays.')
  await third.window.getByRole('button', { name: 'Go on' }).click()
  await transcript(third.window).getByText('Ben plays.').waitFor()
  // Going on answers the saved message. A count of 2 would mean that it had been sent a second
  // time.
  await expect.poll(() => transcript(third.window).getByText('Who plays?').count()).toBe(1)

  // A command is running.
  const command = 'echo once >> runs; sleep 20'
  // The command writes its line first and then sleeps for 20 seconds, so the kill finds it
  // running. As it appends, a second run would leave two lines.
  provider.answer({ parts: ['I count. ', { tool: 'bash', input: { activity: 'Counting', explanation: 'Counting', command } }] })
  await third.window.getByRole('textbox', { name: 'Reply' }).click()
  await say(third.window, 'How many are we?')
  const runs = () => globSync(path.join(third.app.home, '.tesselwick/work/*/*/runs')).map((file) => readFileSync(file, 'utf8'))
  const last = await killWhen(third.app, () => runs().join('') !== '')
  await transcript(last.window).getByText('This stopped before it was done.').waitFor()
  await expect.poll(() => last.window.getByRole('button', { name: 'Stop' }).count()).toBe(0)
  provider.answer('We are twelve.')
  await last.window.getByRole('button', { name: 'Go on' }).click()
  await transcript(last.window).getByText('We are twelve.').waitFor()
  await expect.poll(() => last.window.getByRole('button', { name: 'Go on' }).count()).toBe(0)
  // One file with one line: neither the restart nor Go on has run the command again.
  expect(runs()).toEqual(['once\n'])
})

test('a picture that is pasted and sent at once is kept if the message fails, even after a restart', async () => {
  const { app, provider, window } = await sharedChatApp()
  const before = new Set(filesOf(app, 'chats/*'))
  provider.answer('Hello.')
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Hello')
  await transcript(window).getByText('Hello.').waitFor()

  const chat = filesOf(app, 'chats/*').find((folder) => !before.has(folder))!
  const inTheWay = path.join(chat, 'attachments')
  // A plain file now has the name under which the chat would need a folder, so the picture can't
  // be stored and the message fails.
  writeFileSync(inTheWay, '')
  const reply = window.getByRole('textbox', { name: 'Reply' })
  await reply.click()
  await window.keyboard.type('What is this?')
  await reply.evaluate((field) => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File(['a picture'], 'image.png', { type: 'image/png' }))
    field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
  })
  await window.keyboard.press('Enter')
  await window.getByText('Couldn’t send your message').first().waitFor()
  await expect.poll(() => filesOf(app, 'drafts/**/*.png').map((file) => readFileSync(file, 'utf8'))).toEqual(['a picture'])

  const next = (await restartShared()).window
  // The obstacle stays until the app has restarted, so the message can't have got through by a
  // retry before that.
  rmSync(inTheWay)
  await expect.poll(() => next.locator('[data-slot=composer-attachments] > *').allTextContents()).toEqual(['image.png'])
  provider.answer('A picture.')
  await next.getByRole('textbox', { name: 'Reply' }).press('Enter')
  await transcript(next).getByText('A picture.').waitFor()
  await expect.poll(() => transcript(next).getByText('What is this?').count()).toBe(1)
})

/** A grandchild process in its own session. */
const DAEMON = `import os, time
if os.fork(): os._exit(0)
os.setsid()
if os.fork(): os._exit(0)
while True:
  open("count", "a").write("x")
  time.sleep(0.05)`

// Two forks with setsid in between take the program out of the shell's process group, so ending
// that group doesn't reach it. It adds an x about every 0.05 seconds, up to 20 a second, and the
// length of its file tells whether it still runs.
test('a program that detached itself changes no more files once the app has quit, or has restarted after being killed', async () => {
  const { provider, ...first } = await sharedChatApp()
  const count = () =>
    globSync(path.join(first.app.home, '.tesselwick/work/*/*/count')).map((file) => readFileSync(file, 'utf8').length)[0] ?? 0
  // Queues one answer that runs the program and one that ends the turn, then counts the closing
  // words in the whole transcript. The second call goes on in the same chat, where the first "It
  // counts." still stands, hence 2 replies there.
  async function detach(window: Page, box: string, replies: number) {
    const input = { activity: 'Counting', explanation: 'Counting', command: `python3 -c '${DAEMON}' > /dev/null 2>&1` }
    provider.answer({ parts: ['I count. ', { tool: 'bash', input }] })
    provider.answer('It counts.')
    await window.getByRole('textbox', { name: box }).click()
    await say(window, 'Count')
    await expect.poll(() => transcript(window).getByText('It counts.').count(), { timeout: 20_000 }).toBe(replies)
  }
  const isCounting = async () => {
    const before = count()
    await new Promise((resolve) => setTimeout(resolve, 1000))
    return count() > before
  }

  await detach(first.window, 'New chat', 1)
  await expect.poll(isCounting, { timeout: 20_000 }).toBe(true)
  const second = await killWhen(first.app, () => true)
  // SIGKILL left the app no time to end the program, so it may run until the restarted app deals
  // with it; therefore this is polled. After the orderly stop below, one look has to do.
  await expect.poll(isCounting, { timeout: 20_000 }).toBe(false)

  await detach(second.window, 'Reply', 2)
  await expect.poll(isCounting, { timeout: 20_000 }).toBe(true)
  await second.app.stop()
  expect(await isCounting()).toBe(false)
})

/**
 * Never settles. As a part of an answer it keeps the turn open until the app ends.
 */
const endless = new Promise<string>(() => {})

const CUT_OFF = [
  { words: 'Who sings alone?', parts: [endless] },
  { words: 'Who plays alone?', parts: ['Let me see who pl', endless] },
]

test.each([
  ['the app was killed, before the agent began to answer or in the middle of a word', CUT_OFF, 'SIGKILL'],
  ['the session ended, in the middle of a word', [{ words: 'Who dances alone?', parts: ['Let me see who da', endless] }], 'SIGTERM'],
] as const)('a chat that was cut off as %s, is unread until it is opened, and its row says so', async (_, chats, signal) => {
  const { app, provider, window } = await sharedChatApp()
  const row = (of: Page, words: string) => inbox(of).getByRole('button', { name: words })
  for (const { parts, words } of chats) {
    provider.forget()
    answerAsides(provider, { title: words })
    provider.answer({ parts: [...parts] })
    await openNewTab(window)
    await say(window, words)
    // Only a request that offers tools and holds the words counts, so another one about the same
    // words can't end the wait too early.
    await expect.poll(() => provider.requests.some(({ body, text }) => body.tools && text.includes(words))).toBe(true)
    if (parts.length > 1) await transcript(window).getByText('Let me see').waitFor()
  }
  await openNewTab(window)
  for (const { words } of chats) {
    await row(window, words).waitFor()
    expect(await row(window, words).textContent()).not.toContain('Interrupted')
  }
  // Until the new tab is kept, the next start would open the last chat again.
  await window.waitForTimeout(3000)
  process.kill(app.pid, signal)
  // SIGTERM only asks the app to leave, so the restart has to wait for its end.
  await app.ended

  const next = (await restartShared()).window
  for (const { words } of chats) {
    await row(next, words).getByText('Interrupted when Tesselwick closed').waitFor()
    await row(next, words).getByText('Unread').waitFor({ state: 'attached' })
    await row(next, words).click()
    await next.getByRole('button', { name: 'Go on' }).waitFor()
    await expect.poll(() => row(next, words).getByText('Unread').count()).toBe(0)
    await openNewTab(next)
  }
  const last = (await restartShared()).window
  for (const { words } of chats) {
    await row(last, words).getByText('Interrupted when Tesselwick closed').waitFor()
    expect(await row(last, words).getByText('Unread').count()).toBe(0)
  }
})

test('a background task that was cut off as the app quit goes on with one click, and tells its chat when it is done', async () => {
  const { app, provider, window } = await sharedChatApp({ title: 'Old letters' })
  // The task and its chat ask the same provider, so the task's requests are known by a phrase in
  // their text.
  const isOfTask = ({ text }: { text: string }) => text.includes('carrying on in the background while the conversation goes on without you')
  const ofTask = [{ parts: ['I read the fir', endless] }, 'All letters are read.']
  // Each request of the task takes the next entry off the list: first the endless one, after Go on
  // the closing words. So a length of 1 means that the task is hanging in the endless one.
  provider.answerWhen(isOfTask, () => ofTask.shift()!)
  const command = "tesselwick task new <<'EOF'\nRead the letters\nEOF"
  provider.answer(
    { parts: [{ tool: 'bash', input: { activity: 'Handing out', explanation: 'Handing out', command } }] },
    'It is being done.',
  )
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Read all of them')
  await transcript(window).getByText('It is being done.').waitFor()
  await expect.poll(() => ofTask.length).toBe(1)
  await openNewTab(window)
  process.kill(app.pid, 'SIGTERM')
  await app.ended

  const next = (await restartShared()).window
  const row = inbox(next).getByRole('button', { name: 'Old letters' })
  await row.getByText('Interrupted when Tesselwick closed').waitFor()
  await row.getByText('Unread').waitFor({ state: 'attached' })
  await row.click()
  const note = transcript(next).locator('[data-slot=task-events]')
  await note.getByText('Interrupted when the app closed: Read the letters').waitFor()
  // This one is for the chat. The task takes its own last entry from ofTask, and the chat answers
  // once it hears of it.
  provider.answer('They are all read.')
  await note.getByRole('button', { name: 'Go on' }).click()
  await transcript(next).getByText('They are all read.').waitFor()
  await expect.poll(() => next.getByRole('button', { name: 'Go on' }).count()).toBe(0)
  expect(await row.textContent()).not.toContain('Interrupted')
})
