/*
 * Drives the chat app's window as a person would, while a scripted provider plays the agent and
 * local sites play the web. Replies are either queued or chosen by what a request contains, and
 * their shell commands really run, so they start tasks, open pages and write files. A reply given
 * as a function runs when its request arrives, which lets a test hold a turn at a certain point or
 * keep what the agent was told. What the window shows, the request texts and the list of paths
 * asked of a site are then compared. Promises and polls keep the person's steps and the agent's in
 * order.
 */
import { globSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { serveSite } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { say } from './app/chat-app.ts'
import { clickInPage, pressDone } from './app/click-in-page.ts'
import { restartShared, sharedChatApp } from './app/shared-app.ts'
import type { Reply } from './provider/reply.ts'

const shell = (activity: string, command: string) => ({ tool: 'bash', input: { activity, explanation: activity, command } })
/**
 * The quotes around the first EOF keep the shell from expanding anything in the title.
 */
const startingTask = (title: string) => shell('Handing out the work', `tesselwick task new <<'EOF'\n${title}\nEOF`)
/** Only a task's requests contain this text, not those of its chat. */
const isOfTask = ({ text }: { text: string }) => text.includes('carrying on in the background while the conversation goes on without you')

/**
 * Limited to the active tab of the app, so that the same parts in another tab are not matched.
 */
const chat = (window: Page) => window.locator('[data-app-tab-active] [data-slot=chat-conversation]')
const page = (window: Page) => window.locator('[data-app-tab-active] [data-slot=task-page]')

/** Every line that the card shows, in order. */
const noteLines = (window: Page) =>
  window.evaluate(() => {
    const lines: string[] = []
    const note = () => {
      const line = document.querySelector('[data-slot=task-card] .text-xs .truncate')?.textContent
      if (line !== undefined && line !== null && line !== lines.at(-1)) lines.push(line)
    }
    new MutationObserver(note).observe(document.body, { characterData: true, childList: true, subtree: true })
    // Kept on the window's global object, where linesOf finds it in a later call. A reload of the
    // window would lose it.
    Object.assign(globalThis, { cardLines: lines })
  })
const linesOf = (window: Page) => window.evaluate(() => (globalThis as unknown as { cardLines: string[] }).cardLines)

test('a task has a card that shows its progress, and a page beside the chat where it can be stopped', async () => {
  const { provider, window } = await sharedChatApp()
  // Each promise holds back one step of the task, so the card and the page can be checked before
  // the next step begins.
  const [first, second] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const answers = [
    async () => (await first.promise, { parts: ['I look through the letters.', shell('Reading last year’s letters', 'echo 214')] }),
    async () => (await second.promise, { parts: [shell('Counting the questions', 'sleep 600')] }),
  ]
  // Takes one answer for each request of the task. The list holds just two, and the long sleep in
  // the second keeps a third request from coming before the task is stopped.
  provider.answerWhen(isOfTask, () => answers.shift()!())
  provider.answer({ parts: ['I have that done beside us.', startingTask('Answers to what parents ask')] })
  await noteLines(window)
  await say(window, 'Get the parents’ evening ready')
  const card = chat(window).getByRole('button', { name: /^Answers to what parents ask/ })
  first.resolve()
  await card.getByText('Reading last year’s letters').waitFor()
  await card.click()
  await page(window).getByText('I look through the letters.').waitFor()
  // Released only once the task's page is open, so the second step has to appear there and on the
  // card while both are in view.
  second.resolve()
  await page(window).getByText('Counting the questions').waitFor()
  await card.getByText('Counting the questions').waitFor()

  // The agent is told which task "this" is.
  provider.answer('It counts them.')
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await say(window, 'What is this one doing?')
  await chat(window).getByText('It counts them.').waitFor()
  // The question may be repeated in requests of the task, so those are left out: only the chat's
  // own agent should be checked for knowing which task is meant.
  const told = provider.requests.filter(({ text }) => text.includes('What is this one doing?') && !isOfTask({ text }))
  // The request text is JSON, in which the quotes around the activity are escaped. The expected
  // text therefore has a backslash before each of them.
  expect(told.some(({ text }) => text.includes('(id t1), which is working now, on \\"Counting the questions\\"'))).toBe(true)

  // Find searches the task that is being read, not the chat beside it. It includes what the task was told about the chat.
  await page(window).getByText('I look through the letters.').click()
  await window.keyboard.press('Control+f')
  const search = page(window).getByRole('search')
  await search.waitFor()
  await say(window, 'evening ready')
  await search.getByText('1 of 1').waitFor()
  await page(window).getByText('Get the parents’ evening ready').waitFor()
  await window.keyboard.press('Escape')

  // The button under a reply stops that alone.
  provider.answer({ parts: ['There once was a choir in a small town. ', new Promise(() => {})] })
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await say(window, 'Tell me a story')
  await chat(window).getByText('There once was a choir').waitFor()
  // The reply being stopped ends in a promise that never settles, so it can't finish by itself. If
  // the button goes away, that is due to the click.
  const stopReply = chat(window).getByRole('button', { name: 'Stop', exact: true })
  await stopReply.click()
  await expect.poll(() => stopReply.count()).toBe(0)
  // The task's card must still show its running command after the reply has been stopped.
  await card.getByText('Counting the questions').waitFor()

  const stop = page(window).getByRole('button', { name: 'Stop this task' })
  await stop.click()
  await page(window).getByText('You stopped this task.').waitFor()
  await expect.poll(() => stop.count()).toBe(0)
  // The card may be visible before its call has created the task.
  expect((await linesOf(window)).filter((line) => line !== 'Starting')).toEqual([
    'Thinking',
    'Reading last year’s letters',
    'Counting the questions',
    'Stopped while counting the questions',
  ])

  // The chat's name leads to all tasks, and from there back to this one.
  await window.getByRole('button', { name: 'Spring tour' }).last().click()
  const tasks = window.getByRole('list', { name: 'Tasks' })
  await tasks.waitFor()
  await window.setViewportSize({ width: 320, height: 600 })
  // The difference is the width that sticks out sideways. At 320 pixels it must be 0, so the list
  // fits a narrow window without scrolling across.
  await expect.poll(() => tasks.evaluate((list) => list.scrollWidth - list.clientWidth)).toBe(0)
  await tasks.getByRole('button', { name: /^Answers to what parents ask/ }).click()
  await page(window).getByText('You stopped this task.').waitFor()
})

test('from the page of a task, all tasks of the chat can be reached and stopped', async () => {
  const { provider, window } = await sharedChatApp()
  // One rule answers both tasks alike, however their requests are interleaved, and the long sleep
  // keeps both running until they are stopped together.
  provider.answerWhen(isOfTask, () => ({ parts: [shell('Counting', 'sleep 600')] }))
  provider.answer({ parts: ['Both are under way.', startingTask('Letters to the parents'), startingTask('Photos of the tour')] })
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Letters and photos')
  const cards = chat(window).locator('[data-slot=task-card]')
  // Both commands must be running first; otherwise a task could be stopped before it counts, and
  // its card would not say "Stopped while counting".
  await expect.poll(() => cards.getByText('Counting').count()).toBe(2)
  await cards.first().click()
  await window.getByRole('button', { name: 'All tasks' }).click()
  await window.getByRole('button', { name: 'Stop all' }).click()
  await expect.poll(() => cards.getByText('Stopped while counting').count()).toBe(2)
  await window.getByText('Stopped by you · Both are under way.').waitFor()
})

test('a chat shows the page that its agent is using, and after a restart the page’s tab has its picture until it has loaded', async () => {
  let mayAnswer = Promise.resolve()
  const site = await serveSite((_request, response) => void mayAnswer.then(() => response.end('<title>De Wilg</title><h1>Rooms</h1>')))
  onTestFinished(() => void site.stop())
  const { app, provider, window } = await sharedChatApp({ title: 'Hostels' })
  const command = `agent-browser open ${site.address}/wilg`
  provider.answer({ parts: [{ tool: 'bash', input: { activity: 'Looking', explanation: 'Looking', command } }] }, async () => {
    await window.getByRole('button', { name: 'Open De Wilg' }).locator('img').waitFor()
    await window.getByRole('button', { name: 'Show tabs' }).click()
    await window.getByRole('tab', { name: 'De Wilg' }).locator('[data-slot="working-mark"]').waitFor()
    return 'It has rooms.'
  })
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Which hostel?')
  await window.getByRole('region', { name: 'Messages' }).getByText('It has rooms.').waitFor()
  await window.getByRole('tab', { name: 'De Wilg' }).locator('[data-slot="working-mark"]').waitFor({ state: 'detached' })

  // The gate began as a settled promise, so the first load was answered at once. This one stays
  // open until the kept picture has been seen.
  const { promise, resolve } = Promise.withResolvers<void>()
  mayAnswer = promise
  const { window: next } = await restartShared()
  const picture = next.locator('[data-slot="kept-picture"] img')
  await picture.waitFor()
  resolve()
  await picture.waitFor({ state: 'detached' })
  const pictures = () => globSync('**/page-thumbnails/*', { cwd: app.home }).length
  // Loading the page again after the restart must leave one picture file, not add a second.
  // Closing the tab with the middle button then removes it.
  expect(pictures()).toBe(1)
  await next.getByRole('tab', { name: 'De Wilg' }).click({ button: 'middle' })
  await expect.poll(pictures).toBe(0)
})

test('a field of a web page isn’t left while a person writes in it and an agent clicks in another page and shows it', async () => {
  // Like on most boards, leaving the field saves what is being written in it.
  const board = `<title>Board</title><body style="margin: 0"><input style="width: 600px; height: 100px" onfocus="fetch('/caret')" onblur="fetch('/saved')">`
  // The board reports by requests: /caret when its field gets the focus and /saved when it loses
  // it. Any other path, such as /ticket, is answered with a bare text area for the agent to click.
  const site = await serveSite(({ url }, response) => response.end(url === '/board' ? board : '<textarea></textarea>'))
  onTestFinished(() => void site.stop())
  const { provider, window } = await sharedChatApp({ title: 'Tickets' })
  const [mayClick, hasClicked] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const browse = (words: string) => {
    const { input, tool } = shell('Looking', `agent-browser ${words}`)
    return { parts: [{ tool, input: { ...input, yieldMs: 120_000 } }] }
  }
  // The second answer waits until the person is writing. The third is asked for once the click
  // command has given its result, so hasClicked settles only after the agent has acted.
  provider.answer(
    browse(`open ${site.address}/ticket`),
    () => mayClick.promise.then(() => browse(`click textarea; tesselwick window show ${site.address}/ticket`)),
    () => {
      hasClicked.resolve()
      return 'It is answered.'
    },
  )
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Answer the ticket')
  await expect.poll(() => site.asked).toContain('/ticket')
  await window.getByRole('button', { name: 'Browser', exact: true }).click()
  await window.getByRole('combobox', { name: 'Address' }).fill(`${site.address}/board`)
  await window.keyboard.press('Enter')
  await window.getByRole('tab', { name: 'Board' }).waitFor()
  // The body has no margin and the field measures 600 by 100, so the point 40, 40 lies inside it.
  // The force option skips Playwright's own checks of whether the region can take a click.
  await window.getByRole('region', { name: 'Page' }).click({ force: true, position: { x: 40, y: 40 } })
  await expect.poll(() => site.asked).toContain('/caret')
  await window.keyboard.type('Call the ')
  // On a busy computer, the person's own click may lead into the field twice.
  site.asked.splice(0)
  mayClick.resolve()
  await hasClicked.promise
  // Typing goes on after the agent's click, in the same field. Had the focus moved meanwhile, the
  // field's blur handler would have asked for /saved.
  await window.keyboard.type('heating firm')
  expect(site.asked).not.toContain('/saved')
})

test('whoever comes back to a page that has asked something meanwhile can answer by keyboard', async () => {
  // A click is reported at once, but the question comes a second later, which leaves time to go to
  // another tab. The answer becomes part of a path, so the site's list shows what was entered.
  const ask = `<title>Board</title><body onclick="setTimeout(() => fetch('/answer/' + prompt('Who takes the ticket?', 'Ada')), 1000); fetch('/clicked')">`
  const site = await serveSite((_, response) => void response.end(ask))
  onTestFinished(() => void site.stop())
  const { window } = await sharedChatApp()
  await window.getByRole('button', { name: 'Browser', exact: true }).click()
  await window.getByRole('combobox', { name: 'Address' }).fill(`${site.address}/board`)
  await window.keyboard.press('Enter')
  const clickPage = () => window.getByRole('region', { name: 'Page' }).click({ force: true, position: { x: 40, y: 40 } })
  // Clicks again at each poll until the page has reported one, so a click that comes too early
  // does no harm.
  await expect.poll(() => clickPage().then(() => site.asked)).toContain('/clicked')
  await window.keyboard.press('Control+t')
  // Longer than the page's delay of 1000 ms, so the question comes up while the new tab is in
  // front.
  await window.waitForTimeout(1500)
  await window.getByRole('tab', { name: 'Board' }).click()
  await window.getByText('Who takes the ticket?').waitFor()
  await window.waitForTimeout(1500) // They read it.
  // Nothing is clicked before typing, so the question must have the keyboard already. The typed
  // name must also replace the suggested one: added to it, the path would be /answer/AdaBob.
  await window.keyboard.type('Bob\n')
  await expect.poll(() => site.asked).toContain('/answer/Bob')
})

test('files of a chat and its task in /tmp open from the reply, and what the person wants saved there is there', async () => {
  const { app, provider, window } = await sharedChatApp({ title: 'In passing' })
  // Named after the app's home folder to keep runs apart, and removed at the end because it lies
  // outside that folder.
  const saved = `/tmp/${path.basename(app.home)}-list.txt`
  onTestFinished(() => rmSync(saved, { force: true }))
  // DOT is declared further down, which works because the test's function runs only after the
  // whole module has been evaluated.
  const make = `mkdir /tmp/out; printf 'The big room' > /tmp/out/plan.txt; echo ${DOT} | base64 -d > /tmp/out/dot.png
printf '<title>Rooms</title><img src="/tmp/out/dot.png">' > /tmp/out/rooms.html; echo Ada > ${saved}
agent-browser open /tmp/out/rooms.html; agent-browser get url; agent-browser eval 'document.images[0].naturalWidth + " wide"'`
  // Settles with the task's second request, which holds the output of its command. That shows that
  // the task could read the file which the chat had written.
  const heard = Promise.withResolvers<string>()
  const answers: ((request: { text: string }) => string | Reply)[] = [
    () => ({
      parts: [shell('Reading the plan', `python3 -c "print(open('/tmp/out/plan.txt').read().upper())" | tee /var/tmp/out/loud.txt`)],
    }),
    ({ text }) => (heard.resolve(text), 'Read.'),
  ]
  provider.answerWhen(isOfTask, (request) => answers.shift()!(request))
  // The task writes loud.txt under /var/tmp/out, but the reply names it under /tmp/out. Opening it
  // below works only if both paths lead to the same file.
  const reply = 'See [the plan](/tmp/out/plan.txt).\n\n![A dot](/tmp/out/dot.png)\n\n```files\n/tmp/out/loud.txt\n```'
  // The person sends a single message, which the second answer completes. The last answer is for a
  // later request that no further message asks for.
  provider.answer({ parts: [shell('Drawing the plan', make), startingTask('Read the plan aloud')] }, 'I will tell you.', reply)
  await say(window, `Plan the rooms, and save the list as ${saved}`)
  expect(await heard.promise).toContain('THE BIG ROOM')
  // An image that failed to load has a natural width of 0. "1 wide" therefore shows that the
  // browser found the picture in /tmp as well as the page.
  expect(provider.requests.some(({ text }) => /file:\/\/\/tmp\/out\/rooms\.html.*1 wide/.test(text))).toBe(true)

  const picture = chat(window).getByRole('img', { name: 'A dot' })
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(1)
  await chat(window).getByText('the plan', { exact: true }).click()
  await window.getByText('The big room').waitFor()
  await chat(window).getByRole('button', { name: 'Open loud.txt' }).click()
  await window.getByText('THE BIG ROOM').waitFor()
  expect(readFileSync(saved, 'utf8')).toBe('Ada\n')
})

/** A picture of one pixel. */
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

test('a message leaves beside a page that doesn’t answer, and agents know nothing of a page that the person left out', async () => {
  const site = await serveSite(({ url }, response) =>
    response.end(
      url === '/ill' ? '<title>My diagnosis</title>' : '<title>Greeter</title><script>setTimeout(() => alert("Hi"), 500)</script>',
    ),
  )
  onTestFinished(() => void site.stop())
  const { provider, window } = await sharedChatApp()
  /** Returns what the agent was told since its last reply. */
  const ask = async (words: string, command: string) => {
    let told = ''
    provider.answer({ parts: [shell('Looking', command)] }, ({ text }) => {
      // Cuts off what came before the last reply, so that a title from an earlier turn can't
      // match. In the first turn there is no such reply: lastIndexOf gives -1 and only the last
      // character remains, but that result isn't used.
      told = text.slice(text.lastIndexOf('Answer to '))
      return `Answer to ${words}`
    })
    // The box is called "New chat" before the first message and "Reply" afterwards.
    await window.getByRole('textbox', { name: /^(New chat|Reply)$/ }).click()
    await say(window, words)
    await chat(window).getByText(`Answer to ${words}`).waitFor()
    return told
  }
  await ask('One', `tesselwick window show ${site.address}/ill`)
  await window.getByRole('button', { name: 'Leave My diagnosis out' }).click()
  // The page is still open, yet neither its title nor its path may appear in what the two listing
  // commands print.
  expect(await ask('Two', 'agent-browser tab; tesselwick window list')).not.toMatch(/diagnosis|\/ill/)
  await window.getByRole('button', { name: 'Take My diagnosis along' }).click()
  expect(await ask('Three', 'agent-browser tab')).toMatch(/t\d+\] My diagnosis/)

  await ask('Four', `tesselwick window show ${site.address}/greeter`)
  // The alert must be open before the next message is sent, because it blocks the page's scripts
  // until someone closes it.
  await window.getByText('Hi', { exact: true }).waitFor()
  expect(await ask('Five', 'true')).toMatch(/showed \\"Greeter\\" at .* The page did not answer/)
})

test('work on 24 pages goes on while the person asks in between how it is going', async () => {
  // Each page takes at least 300 ms, so 24 of them take at least 7.2 seconds. That leaves room for
  // a question in between.
  const site = await serveSite(({ url }, response) => void setTimeout(() => response.end(`<title>Song ${url?.slice(1)}</title>`), 300))
  onTestFinished(() => void site.stop())
  const { provider, window } = await sharedChatApp()
  // The output of each opening replaces the last in one file, which is printed only if a step
  // fails. The loop then ends with code 1 instead of going on to the next page.
  const reads = `for page in $(seq 24); do agent-browser open ${site.address}/$page > opened 2>&1 && agent-browser get title || { cat opened; exit 1; }; done`
  // Looks only at what follows the person's question, up to the list of tools. Before the question
  // is asked, the slice is empty, so the agent keeps waiting on the job; it answers once the job
  // is reported as finished.
  const stay = ({ text }: { text: string }) => {
    const told = text.slice(text.lastIndexOf('How far are you?'), text.indexOf('"tools"'))
    return told.includes('bg_1 finished') ? `All are read: ${/Song 24/.test(told)}` : { parts: [shell('Working', 'fg bg_1')] }
  }
  let told = ''
  provider.answer({ parts: [shell('Working', reads)] }, ({ text }) => {
    told = text
    return { parts: ['Some are read.', shell('Working', 'fg bg_1')] }
  })
  provider.answerWhen(({ text }) => text.includes('Some are read.'), stay)
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Read all songs')
  // The third page has been asked for, so the work is under way but far from its end when the
  // question comes.
  await expect.poll(() => site.asked).toContain('/3')
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await say(window, 'How far are you?')
  await window.getByRole('region', { name: 'Messages' }).getByText('All are read: true').waitFor()
  expect(told).toContain('answer and call `fg bg_1` in the same step')
})

test('a task that was given the job watches a price, while the chat does something else', async () => {
  // The handler reads this variable at each request, so setting it later changes what the next
  // reload finds.
  let price = 99
  const site = await serveSite((_, response) => response.end(`<title>${price} €</title>`))
  onTestFinished(() => void site.stop())
  const { provider, window } = await sharedChatApp()
  // The loop ends when the title begins with 5: "99 €" keeps it going and "50 €" ends it with code
  // 0. A failed reload ends it with 1, so the code tells a reached price from a broken watch.
  const watches = `agent-browser open ${site.address}/price || exit 1
until agent-browser get title | tee seen | grep '^5'; do sleep 1; agent-browser reload > /dev/null || exit 1; done &`
  // Waits on the job again and again until its exit code is in the part of the request that is
  // new, and then passes this code on in the task's reply.
  provider.answerWhen(isOfTask, ({ text }) => {
    const told = text.slice(text.lastIndexOf('Wait on them with'), text.indexOf('"tools"'))
    const [, end] = /bg_1 finished with exit code (\d+)/.exec(told) ?? []
    return end === undefined ? { parts: [shell('Working', 'fg bg_1')] } : `It ended with ${end}.`
  })
  provider.answer(
    { parts: [shell('Working', watches)] },
    { parts: [shell('Working', "tesselwick task new --job bg_1 <<< 'Tell when it is cheap'")] },
    'I watch it.',
  )
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Tell me when it is cheap')
  const messages = window.getByRole('region', { name: 'Messages' })
  await messages.getByText('I watch it.').waitFor()
  // Counts only requests for the price itself, not others that the browser may make.
  const seen = () => site.asked.filter((asked) => asked === '/price').length
  const before = seen()
  // The chat's turn is over by now, so further requests show that the watch goes on without it.
  // The same is checked after the next turn.
  await expect.poll(seen).toBeGreaterThan(before + 5)
  provider.answer({ parts: [shell('Working', 'date')] }, 'It is late.')
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await say(window, 'What time is it?')
  await messages.getByText('It is late.').waitFor()
  const later = seen()
  await expect.poll(seen).toBeGreaterThan(later + 3)
  // Queued before the price falls, because the end of the watch can lead to the request at any
  // moment after that.
  provider.answer(({ text }) => (text.includes('It ended with 0') ? 'Buy it now.' : 'I can’t tell.'))
  price = 50
  await messages.getByText('Buy it now.').waitFor()
})

test('an agent that has read a shop with a script lets the person sign in there, and reads on', async () => {
  // Fixed places make clicks by coordinates reliable. The password field covers 40 to 80 from the
  // top and the button 100 to 140, so the clicks at 60 and 120 hit them.
  const at = (top: number) => `style="position:absolute;left:20px;top:${top}px;width:200px;height:40px"`
  const form = `<form action="/orders"><input type="password" name="word" ${at(40)}><button ${at(100)}>Sign in</button></form>`
  // The form is sent as a query, so only a password typed in full leads to the orders. Anything
  // else brings the form again.
  const site = await serveSite(({ url }, response) =>
    response.end(url?.startsWith('/orders?word=secret') ? '<title>3 orders</title>' : `<title>Shop</title>${form}`),
  )
  onTestFinished(() => void site.stop())
  const { provider, window } = await sharedChatApp()
  const reads = `agent-browser eval 'document.title'`
  // Takes the first column of the listed line that contains "sign-in" as the page to wait on.
  const leave = `page=$(tesselwick window list | awk '/sign-in/ { print $1 }'); tesselwick window wait $page --title 'Sign in to the shop' --reason 'For your orders'`
  provider.answer(
    { parts: [shell('Reading', `agent-browser open ${site.address}/ && ${reads}`)] },
    { parts: [shell('Asking', `agent-browser open ${site.address}/sign-in && ${leave}`)] },
  )
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'What did I order?')
  await window.getByText('Sign in to the shop').first().waitFor()
  await clickInPage(window, { x: 100, y: 60 })
  await window.keyboard.type('secret', { delay: 50 })
  // Not by Enter: if its key is released just as the next page comes, the browser never says that it was.
  await clickInPage(window, { x: 100, y: 120 })
  // The orders must have come before the person says that they are done, or the agent's script
  // could still read the old page.
  await expect.poll(() => window.getByRole('tab', { name: '3 orders' }).count()).toBe(1)
  // What the script prints, not the tab's title.
  const isRead = ({ text }: { text: string }) => text.includes('"content":"\\"3 orders')
  provider.answer({ parts: [shell('Reading', reads)] }, (request) => (isRead(request) ? 'You have three.' : 'I can’t see them.'))
  await pressDone(window)
  // Typed without a click in the box, so pressing Done must have put the focus into the reply
  // field.
  await window.keyboard.type('Thank you')
  await expect.poll(() => window.getByRole('textbox', { name: 'Reply' }).textContent()).toBe('Thank you')
  await chat(window).getByText('You have three.').waitFor()
})

test('an agent goes on in a page of its own that has asked something after the turn', async () => {
  const site = await serveSite((_request, response) =>
    response.end(`<title>songs</title><script>setTimeout(() => confirm('Still there?'), 5000)</script>`),
  )
  onTestFinished(() => void site.stop())
  const { provider, window } = await sharedChatApp()
  const look = async (words: string, command: string) => {
    let told = ''
    provider.answer({ parts: [shell('Looking', command)] }, ({ text }) => {
      told = text
      return `Answer to ${words}`
    })
    await say(window, words)
    await chat(window).getByText(`Answer to ${words}`).waitFor()
    return told
  }
  await look('One', `agent-browser open ${site.address}`)
  // The page is out of sight by then.
  await window.waitForTimeout(10_000)
  // The wait of 10 seconds outlasts the page's 5, so its question is open when this command asks
  // for the title. If that failed, only "title: " would be printed.
  expect(await look('Two', 'echo "title: $(agent-browser get title)"')).toContain('title: songs')
})

test('a click of the person’s in a form ends what an agent is typing there, and its next line doesn’t send the form', async () => {
  const at = (top: number) => `style="position:absolute;left:20px;top:${top}px;width:200px;height:40px"`
  // The text area reports its length at each input, so /typed-5 means that "Line " has been
  // written. The field above it matters too: a line break typed there would send the form.
  const site = await serveSite((_request, response) =>
    response.end(`<title>Letter</title><form action="/sent"><input name="from" ${at(40)}>
      <textarea name="text" ${at(100)} oninput="fetch('/typed-' + value.length)"></textarea><button ${at(160)}>Send</button></form>`),
  )
  onTestFinished(() => void site.stop())
  const { provider, window } = await sharedChatApp()
  const lines = Array.from({ length: 12 }, (_, line) => `Line ${line} of a letter`).join('\n')
  let told = ''
  provider.answer(
    {
      parts: [
        shell(
          'Writing',
          `agent-browser open ${site.address} && tesselwick window show ${site.address}/ && agent-browser type textarea '${lines}'`,
        ),
      ],
    },
    ({ text }) => {
      told = text
      return 'Written.'
    },
  )
  await say(window, 'Write the letter')
  // The agent has begun but has most of its twelve lines before it, so the click falls into the
  // middle of its typing.
  await expect.poll(() => site.asked).toContain('/typed-5')
  await clickInPage(window, { x: 100, y: 60 })
  await chat(window).getByText('Written.').waitFor()
  expect(told).toContain('The user has clicked in this page')
  // Compared by its beginning, because a sent form would add its fields to the path as a query.
  expect(site.asked.filter((path) => path.startsWith('/sent'))).toEqual([])
})
