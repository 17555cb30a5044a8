/*
 * Drives the chat app through its real windows with Playwright, while a scripted provider plays
 * the model. A test takes the shared app, queues answers with `provider.answer`, sends a message
 * with `say`, and then reads the page and the requests that the provider received. Answers are
 * used up in order, one per request, so they are queued before the click or key press that causes
 * the request. An answer can contain a promise, which holds the reply open at that point so the
 * half-finished state can be checked. Tests that call `restartShared` go on in the window it
 * returns, with the same provider.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { say, SIZE } from './app/chat-app.ts'
import { restartShared, sharedChatApp } from './app/shared-app.ts'

/**
 * Builds a tool call part for an answer. The activity also serves as the explanation, and it is
 * the label that tests look up in the chat. Tests that need another input, such as `yieldMs`,
 * spread the result and add to its `input`.
 */
const bash = (activity: string, command: string) => ({ tool: 'bash', input: { activity, explanation: activity, command } })
/**
 * Limited to the active tab, so a match in another tab or in an inbox row, which can show the same
 * words, doesn't count.
 */
const transcript = (window: Page) => window.locator('[data-app-tab-active] [data-slot=message-scroller-content]')
const inbox = (window: Page) => window.getByRole('complementary', { name: 'Inbox' })
/**
 * True if the focus is on the field or on something inside it. It reads the state once, so callers
 * poll it, because focus can move a moment after the click or key that causes it.
 */
const hasKeyboard = (window: Page, name: string) =>
  window.getByRole('textbox', { name, exact: true }).evaluate((field) => field.contains(document.activeElement))

test('from no provider to a finished reply: the form, a model, the first message, its command, and a way to continue after failures', async () => {
  const { provider, window } = await sharedChatApp()
  await window.getByRole('button', { name: 'Model: Model Large' }).click()
  await window.getByRole('option', { name: 'Model Small' }).click()
  await expect.poll(() => hasKeyboard(window, 'New chat')).toBe(true)

  // Holds the second answer between its two sentences until `resolve` is called, so the checks in
  // between surely see an unfinished reply.
  const rest = Promise.withResolvers<void>()
  // One message takes two requests: the first answer calls the command, the second follows its
  // result. The doubled backslashes reach `printf` as `\n`, so `grep` sees yes, no, yes and counts
  // 2, which agrees with “Two come.”
  provider.answer(
    { parts: ['I’ll count them.', bash('Counting who comes', 'printf "yes\\nno\\nyes\\n" | grep -c yes')] },
    { parts: ['Two come. ', rest.promise, 'The coach has room for **three more**.'] },
  )
  await say(window, 'Who comes along?')
  // The message is in the chat while the reply grows below it, and the reply box has the focus.
  await transcript(window).getByText('Two come.').waitFor()
  await expect.poll(() => hasKeyboard(window, 'Reply')).toBe(true)
  // Polling allows a short moment with another count, but a message that stays in the chat twice
  // fails.
  await expect.poll(() => transcript(window).getByText('Who comes along?').count()).toBe(1)
  rest.resolve()
  await transcript(window).getByText('three more').waitFor()
  // The first request proves that the model chosen in the menu is the one really asked for, not
  // just the one shown on the button.
  expect((await provider.request(0)).body.model).toBe('model-small')
  await window.getByRole('button', { name: /^Worked for/ }).click()
  await transcript(window).getByText('Counting who comes').first().click()
  await transcript(window).getByText('grep -c yes').waitFor()
  await inbox(window).getByRole('button', { name: 'Spring tour' }).waitFor()

  // Replaces a reply by an HTTP error. The message in its body has to reach the chat, where it
  // stands between curly quotes.
  provider.answer({ status: 401, body: { error: { message: 'This key was revoked.' } } })
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await say(window, 'And the hostel?')
  await transcript(window).getByText('“This key was revoked.”').waitFor()
  // Queued before the click, since “Try again” sends the request at once. The question isn't typed
  // again.
  provider.answer('It has a room for five.')
  await window.getByRole('button', { name: 'Try again' }).click()
  await transcript(window).getByText('It has a room for five.').waitFor()
  // The failure is still shown, without any buttons.
  await expect.poll(() => window.getByRole('button', { name: 'Try again' }).count()).toBe(0)

  // In the empty box, Escape moves to the chat's row, and Enter moves back.
  const row = inbox(window).getByRole('button', { name: 'Spring tour' })
  await window.getByRole('textbox', { name: 'Reply' }).press('Escape')
  // Stricter than `hasKeyboard`: the row itself must have the focus, because the Enter that
  // follows is meant for it.
  await expect.poll(() => row.evaluate((element) => element === document.activeElement)).toBe(true)
  await row.press('Enter')
  await expect.poll(() => hasKeyboard(window, 'Reply')).toBe(true)
})

test('a chat branches from a reply, and both continue separately', async () => {
  const { provider, window } = await sharedChatApp({ title: 'A song' })
  const written = bash('Writing it down', 'printf "la la" > song.txt')
  // The first two answers belong to “Write a song”: the command that writes the file, then the
  // text whose `files` block becomes the “Open song.txt” button. The third answers the question
  // about the verses.
  provider.answer({ parts: [written] }, 'Here it is.\n\n```files\nsong.txt\n```', 'It has two verses.')
  await say(window, 'Write a song')
  await transcript(window).getByText('Here it is.').waitFor()
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await say(window, 'How many verses?')
  await transcript(window).getByText('two verses').waitFor()
  // `first()` takes the button of the earliest reply. The branch therefore ends before “How many
  // verses?”, which is why “two verses” is gone and exactly one reply can be copied.
  await window.getByRole('button', { name: 'Branch from here' }).first().click()
  await transcript(window).getByText('Branched from').waitFor()
  await inbox(window).getByText('A song 2', { exact: true }).waitFor()
  await expect.poll(() => transcript(window).getByText('two verses').count()).toBe(0)
  await expect.poll(() => transcript(window).getByRole('button', { name: 'Copy reply' }).count()).toBe(1)
  // The file is still in the folder of the chat that made it.
  await transcript(window).getByRole('button', { name: 'Open song.txt' }).waitFor()

  provider.answer('Now it has three.')
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await say(window, 'Make it longer')
  await transcript(window).getByText('Now it has three.').waitFor()
  // Looks at what the model is told, not at what the window shows: the request has a note about
  // the branch, and the question asked after the branching point must be absent from it.
  const asked = provider.requests.find(({ text }) => text.includes('Make it longer'))
  expect(asked?.text).toContain('This chat is a branch of')
  expect(asked?.text).not.toContain('How many verses?')
  // The name of the original chat in the branch is a button that leads back to it. Its second
  // reply is still there, so branching took nothing away.
  await transcript(window).getByRole('button', { name: 'A song' }).click()
  await transcript(window).getByText('two verses').waitFor()

  // A chat's row shows the files made in it, and opens them beside the chat.
  await inbox(window).getByText('A song', { exact: true }).hover()
  await inbox(window).getByRole('button', { name: 'Open song.txt' }).click()
  await window.getByRole('tab', { name: 'song.txt' }).waitFor()
})

test('words in the address field of a new tab can go to the search of the window, and what is chosen there replaces the tab', async () => {
  const { window } = await sharedChatApp()
  // Counted first, so the test doesn't depend on how many tabs the window starts with. One more is
  // expected after Control+T, and still one more at the end: the choice took over the new tab and
  // didn't open another.
  const tabs = await window.getByRole('tab').count()
  await window.keyboard.press('Control+t')
  await expect.poll(() => window.getByRole('tab').count()).toBe(tabs + 1)
  await window.locator('[data-app-tab-active]').getByRole('combobox', { name: 'Address' }).fill('brows')
  await window.getByRole('option', { name: 'Search chats, files and settings for “brows”' }).click()
  const search = window.getByRole('dialog', { name: 'Search chats, files, pages, apps and settings' }).getByRole('combobox')
  // `keyboard.type` goes to whatever has the focus, so typing must wait until the search has it.
  // “brows” plus “er” gives “browser” only if the words were carried over and the caret stands
  // behind them.
  await expect.poll(() => search.evaluate((field) => field === document.activeElement)).toBe(true)
  await window.keyboard.type('er')
  expect(await search.inputValue()).toBe('browser')
  await window.keyboard.press('Enter')
  await expect.poll(() => window.getByRole('tab', { selected: true }).getAttribute('aria-label')).toBe('Browser')
  expect(await window.getByRole('tab').count()).toBe(tabs + 1)
})

test('whoever goes to the browser right after the first message of a new chat stays there', async () => {
  const { provider, window } = await sharedChatApp({ title: 'Trains' })
  provider.answer('They are.')
  await say(window, 'Are the trains late?')
  await window.getByRole('button', { name: 'Browser', exact: true }).click()
  await window.getByLabel('Address', { exact: true }).waitFor()
  // The click on Browser didn't wait for the chat. By the time the provider has the message,
  // sending is well under way, and a chat that took the focus back would catch the letters typed
  // next.
  await expect.poll(() => provider.requests.some(({ text }) => text.includes('Are the trains late?'))).toBe(true)
  await window.keyboard.type('ns.nl')
  expect(await window.getByLabel('Address', { exact: true }).inputValue()).toBe('ns.nl')
})

test('a requested folder opens with a click, the work continues, and the person can stop it and let it continue', async () => {
  const { app, provider, window } = await sharedChatApp({ title: 'Our songs' })
  // The folder and its file must exist before the model asks for them. The words “four minutes”
  // stand only in the file, so a request that contains them shows that the command could read it.
  const folder = path.join(app.home, 'Documents/Choir/Scores')
  await mkdir(folder, { recursive: true })
  await writeFile(path.join(folder, 'Psalm.txt'), 'four minutes')
  const asking = { kind: 'folder', target: folder, reason: 'To see how long the pieces are', activity: 'Asking for the scores' }
  provider.answer({ parts: [{ tool: 'ask_permission', input: { ...asking, explanation: asking.activity } }] })
  await say(window, 'How long do we sing?')
  await window.getByText('Can Tesselwick use this folder?').waitFor()

  // Never settles, so the reply stays open after its first sentence and only the Stop button can
  // end it.
  const never = new Promise(() => {})
  provider.answer({ parts: [bash('Reading the scores', `cat '${folder}/Psalm.txt'`)] }, { parts: ['You sing for four. ', never] })
  await window.getByRole('button', { name: 'Allow', exact: true }).click()
  await transcript(window).getByText('You sing for four.').waitFor()
  // The request with the command's output is the one whose answer is still open. After Stop, its
  // `ended` must become 'left'. If no such request was found, the optional chaining gives
  // undefined and the expectation fails.
  const told = provider.requests.find(({ text }) => text.includes('four minutes'))
  await window.getByRole('button', { name: 'Stop' }).click()
  expect(await told?.ended).toBe('left')
  await expect.poll(() => window.getByRole('button', { name: 'Stop', exact: true }).count()).toBe(0)
  await transcript(window).getByText('Stopped by you').waitFor()
  await inbox(window).getByText('Stopped by you').waitFor()

  // “You sing for four.” with its full stop isn't part of this sentence, so the stopped reply
  // can't satisfy the wait for the new one.
  provider.answer('You sing for four minutes.')
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await say(window, 'Go on')
  await transcript(window).getByText('You sing for four minutes.').waitFor()
})

test('a mistake that the agent corrects leaves no warning, and a background command has one card with its output', async () => {
  const { provider, window } = await sharedChatApp({ title: 'The list' })
  // A hundred rounds of half a second take about 50 seconds, far longer than the `yieldMs` of 1000
  // below. The command is therefore still running when the reply has ended.
  const command = 'for n in $(seq 100); do echo "song $n"; sleep 0.5; done'
  const started = bash('Starting the list', command)
  // Three requests for one message: a call to a tool named `sing`, the call that starts the
  // command, and the closing text. The first one is the mistake that must leave no trace.
  provider.answer(
    { parts: ['I start it.', { tool: 'sing', input: {} }] },
    { parts: [{ ...started, input: { ...started.input, yieldMs: 1000 } }] },
    'It runs now.',
  )
  await say(window, 'Start the list')
  const chat = transcript(window)
  await chat.getByText('It runs now.').waitFor()
  await chat.getByRole('button', { name: /^Worked for/ }).click()
  // Checked after the work is unfolded, because a warning inside a closed row could be missed. The
  // count is read once, without waiting.
  expect(await chat.getByText('a tool that doesn’t exist').count()).toBe(0)
  // When the reply ends, its open work fades out behind the row that replaces it.
  const start = chat.getByRole('button', { name: 'Starting the list', exact: true })
  await expect.poll(() => start.count()).toBe(1)
  await start.click()
  await chat.getByText('Keeps running in the background.').waitFor()
  await expect.poll(() => chat.getByRole('button', { name: /^Stop/ }).count()).toBe(1)
  await chat.getByRole('button', { name: /^Starting the list\s*Command · Started at/ }).click()
  await chat.locator('[data-slot=command-card]').getByText(command).waitFor()
  // “song 8” comes after seven pauses, at about 3.5 seconds. That is past the one second after
  // which the command yields, so the card must keep following output that arrives later.
  await chat.getByText('song 8').waitFor()
  // The chat's header leads to it from any scroll position.
  const running = window.getByRole('button', { name: '1 still running' })
  await running.click()
  await window.getByRole('dialog').getByRole('button', { name: 'Stop' }).click()
  await chat.getByText(/Ran \d+ seconds?/).waitFor()
  await expect.poll(() => running.count()).toBe(0)
})

test('after a restart, a chat says that its server was stopped, and what it had printed', async () => {
  const { provider, window } = await sharedChatApp({ title: 'The song server' })
  // The command contains “song %s” and prints “song 7”, so finding “song 7” in the card proves
  // that the output was kept, not just the command. The sleep of 600 seconds keeps it running
  // until the restart.
  const started = bash('Serving the songs', 'printf "song %s\\n" 7; sleep 600')
  provider.answer({ parts: [{ ...started, input: { ...started.input, yieldMs: 1000 } }] }, 'It serves the songs.')
  await say(window, 'Serve the songs')
  await transcript(window).getByText('It serves the songs.').waitFor()
  // The app must know of the running command before it is restarted, or there would be nothing to
  // report as stopped.
  await window.getByRole('button', { name: '1 still running' }).waitFor()
  const next = (await restartShared()).window
  const card = transcript(next).getByRole('button', { name: /^Serving the songs\s*Command · Started .* · Stopped when Tesselwick closed/ })
  await card.click()
  await transcript(next).locator('[data-slot=command-card]').getByText('sleep 600').waitFor()
  await transcript(next).locator('[data-slot=command-card]').getByText('song 7').waitFor()
  // Read once, after the card has shown its contents, so the chat has been loaded by then and a
  // count of zero means something.
  expect(await next.getByRole('button', { name: /still running/ }).count()).toBe(0)
})

test('two windows show the same growing chat, and each gets what the other sends', async () => {
  const { app, provider, window } = await sharedChatApp({ title: 'The programme' })
  const rest = Promise.withResolvers<void>()
  provider.answer({ parts: ['The first half is done. ', rest.promise, 'It has four songs.'] })
  await say(window, 'Write the programme')
  await transcript(window).getByText('The first half is done.').waitFor()

  await window.keyboard.press('Control+n')
  const other = await app.window(1)
  // The inbox is used in the next step, and in a narrow window it is out of reach until it is
  // called up.
  await other.setViewportSize(SIZE)
  await inbox(other).getByRole('button', { name: 'The programme' }).click()
  await transcript(other).getByText('The first half is done.').waitFor()
  rest.resolve()
  // The second window opened halfway: it had to fetch the first sentence and then receive the
  // second live, just like the window that sent the message.
  for (const one of [window, other]) await transcript(one).getByText('It has four songs.').waitFor()

  provider.answer('So is the second.')
  await other.getByRole('textbox', { name: 'Reply' }).click()
  await say(other, 'And the second?')
  for (const one of [window, other]) {
    await transcript(one).getByText('So is the second.').waitFor()
    await expect.poll(() => transcript(one).getByText('And the second?').count()).toBe(1)
  }

  // Both windows have sent something here. Text started in one window appears in the other's box, and nowhere else.
  const reply = (of: Page) => of.getByRole('textbox', { name: 'Reply' })
  // The second round continues the text that came from the other window. `End` puts the caret
  // behind it, because a click may land anywhere in the words. The comparison trims the space that
  // joins the two parts.
  for (const [here, there, words] of [
    [window, other, 'Who sings'],
    [other, window, ' the solo?'],
  ] as const) {
    await reply(here).click()
    await here.keyboard.press('End')
    await here.keyboard.type(words)
    await expect.poll(() => reply(there).textContent()).toContain(words.trim())
  }
  for (const one of [window, other]) {
    await expect.poll(() => reply(one).textContent()).toBe('Who sings the solo?')
    await expect.poll(() => one.locator('[data-slot=other-reply]').count()).toBe(0)
  }
})

test('if the app ends in the middle of a reply, it restores the reply and unsent text, and continues when asked', async () => {
  const { provider, window } = await sharedChatApp({ title: 'The coach' })
  // The promise never settles, so the restart surely comes in the middle of the reply.
  provider.answer({ parts: ['One moment. ', new Promise(() => {})] })
  await say(window, 'What does the coach cost?')
  await transcript(window).getByText('One moment.').waitFor()
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await window.keyboard.type('And with five more?')
  // The typed text isn't sent, and this half second is the time that the app gets to store it
  // before the restart.
  await window.waitForTimeout(500)

  const next = (await restartShared()).window
  await transcript(next).getByText('One moment.').waitFor()
  await expect.poll(() => transcript(next).getByText('What does the coach cost?').count()).toBe(1)
  const reply = next.getByRole('textbox', { name: 'Reply' })
  await expect.poll(() => reply.textContent()).toBe('And with five more?')
  provider.answer('It costs 3,281 euros, also with five more.')
  await reply.press('Enter')
  await transcript(next).getByText('It costs 3,281 euros').waitFor()

  await next.getByRole('button', { name: 'New', exact: true }).click()
  await next.getByRole('textbox', { name: 'New chat' }).waitFor()
  await inbox(next).getByRole('button', { name: 'The coach' }).click()
  await transcript(next).getByText('It costs 3,281 euros').waitFor()
})

test('text for a new chat is kept where it was started, and the inbox covers the chat in a narrow window', async () => {
  const { provider, window } = await sharedChatApp({ title: 'Half a tour' })
  const box = (of: Page) => of.getByRole('textbox', { name: 'New chat' })
  await window.keyboard.type('Half a thought')
  const notSent = window.getByRole('region', { name: 'Not sent yet' })
  // Each try clicks New again until the region for unsent text is there.
  await expect
    .poll(async () => {
      await window.getByRole('button', { name: 'New', exact: true }).click()
      return notSent.count()
    })
    .toBe(1)
  await expect.poll(() => box(window).textContent()).toBe('')
  await notSent.getByRole('button', { name: 'Half a thought' }).click()
  await expect.poll(() => box(window).textContent()).toBe('Half a thought')

  const next = (await restartShared()).window
  await expect.poll(() => box(next).textContent()).toBe('Half a thought')
  provider.answer('And here is the other half.')
  await box(next).press('Enter')
  await transcript(next).getByText('And here is the other half.').waitFor()
  // Going back doesn't lead to a box with text that was already sent.
  await next.getByRole('button', { name: 'New', exact: true }).click()
  // Sending has to clear the text in both places: the box for a new chat and the list of what
  // wasn't sent.
  await expect.poll(() => box(next).textContent()).toBe('')
  await expect.poll(() => next.getByRole('region', { name: 'Not sent yet' }).count()).toBe(0)

  await next.setViewportSize({ width: 900, height: 800 })
  const chat = inbox(next).getByRole('button', { name: 'Half a tour' })
  // A covered row stays in the document, so its presence says nothing. What changes is whether an
  // ancestor is `inert`.
  const isOut = () => chat.evaluate((row) => !row.closest('[inert]'))
  await expect.poll(isOut).toBe(false)
  await next.keyboard.press('Control+Shift+l')
  await expect.poll(isOut).toBe(true)
  await chat.click()
  await transcript(next).getByText('And here is the other half.').waitFor()
  await expect.poll(isOut).toBe(false)
})

test('the arrow keys move through the inbox above a narrow chat, and opening a chat keeps the focus in the list', async () => {
  const { provider, window } = await sharedChatApp({ title: 'Two tours' })
  // The order matters: the second tour is the newest chat and stands above the first, so one
  // ArrowDown leads from the second to the first.
  for (const words of ['The first tour', 'The second tour']) {
    provider.answer(`${words} is planned.`)
    await say(window, words)
    await transcript(window).getByText(`${words} is planned.`).waitFor()
    await window.getByRole('button', { name: 'New', exact: true }).click()
    await expect.poll(() => hasKeyboard(window, 'New chat')).toBe(true)
  }
  await window.setViewportSize({ width: 900, height: 800 })
  await window.keyboard.press('Control+Shift+l')
  // Gives the text of the focused element. An inbox row includes its chat's reply, which tells the
  // rows apart and shows that the focus is still in the list after the chat has opened.
  const holder = () => window.evaluate(() => document.activeElement?.textContent)
  await expect.poll(holder).toContain('The second tour is planned.')
  await window.keyboard.press('ArrowDown')
  await transcript(window).getByText('The first tour is planned.').waitFor()
  await expect.poll(holder).toContain('The first tour is planned.')
  await window.keyboard.press('Escape')
  await expect.poll(() => hasKeyboard(window, 'Reply')).toBe(true)
})
