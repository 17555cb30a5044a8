import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { serveSite } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import type { Page } from 'playwright-core'
import { build } from 'vite'
import { expect, onTestFinished, test } from 'vitest'
import { openNewTab, say } from './app/chat-app.ts'
import { clickInPage } from './app/click-in-page.ts'
import { restartShared, sharedApp, sharedChatApp } from './app/shared-app.ts'

const shell = (command: string) => ({ tool: 'bash', input: { activity: 'Looking', explanation: 'Looking', command, yieldMs: 120_000 } })

/** Shows another ticket without loading a page, as most ticket systems do. The reply box is gone then. */
const TICKETS = `<title>Tickets</title><body style="margin: 0"><div id="view"><textarea id="reply" style="height: 200px"></textarea></div>
  <button id="next" onclick="view.textContent = 'Another ticket'">Next</button>
  <script>setInterval(() => fetch('/shows?' + encodeURIComponent(view.textContent || reply.value)).catch(() => {}), 100)</script>`
const REPLY = 'Dear Ann, we can send you another one on Monday if that is early enough'

/** Writes into the field that is so many pixels below the top of the visible page. */
async function writeInPage(window: Page, words: string, below = 40): Promise<void> {
  await clickInPage(window, { y: below })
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

/**
 * Each field takes up a row of a hundred pixels. The first one is a web component, and the fourth one an editor with a page of its own. The
 * last one is an editor that only hears of what is about to be entered. The page tells the site what they hold.
 */
const TICKET = `<title>Ticket</title><style>body { margin: 0 } #note, input, #memo { display: block; box-sizing: border-box; width: 300px; height: 100px }</style>
  <div id="reply"></div><div id="note"></div><input name="day" type="date">
  <iframe style="display: block; border: 0; width: 300px; height: 100px"></iframe><div id="memo" contenteditable></div>
  <script type="module" src="/editor.js"></script><script>
  const { contentDocument: letter } = document.querySelector('iframe')
  letter.open()
  letter.write('<body contenteditable style="margin: 0; height: 100px">')
  letter.close()
  const shadow = document.querySelector('#reply').attachShadow({ mode: 'open' })
  shadow.innerHTML = '<textarea style="display: block; box-sizing: border-box; width: 300px; height: 100px"></textarea>'
  let memoText = ''
  memo.addEventListener('beforeinput', (event) => {
    event.preventDefault()
    memo.textContent = memoText += event.data ?? event.dataTransfer.getData('text/plain')
  })
  setInterval(() => {
    const held = [shadow.firstChild.value, noteText(), document.querySelector('input').value, letter.body.innerHTML, memoText]
    fetch('/shows?' + encodeURIComponent(JSON.stringify(held))).catch(() => {})
  }, 100)</script>`
/** Like most editors of formatted text, it keeps what is written in a document of its own, and only draws it in the page. */
const EDITOR = `import { baseKeymap, toggleMark } from 'prosemirror-commands'
  import { keymap } from 'prosemirror-keymap'
  import { Schema } from 'prosemirror-model'
  import { EditorState } from 'prosemirror-state'
  import { EditorView } from 'prosemirror-view'
  const schema = new Schema({
    nodes: {
      doc: { content: 'paragraph+' },
      paragraph: { content: 'text*', parseDOM: [{ tag: 'p' }], toDOM: () => ['p', 0] },
      text: {},
    },
    marks: { strong: { parseDOM: [{ tag: 'strong' }], toDOM: () => ['strong', 0] } },
  })
  const plugins = [keymap({ 'Mod-b': toggleMark(schema.marks.strong) }), keymap(baseKeymap)]
  const view = new EditorView(document.querySelector('#note'), { state: EditorState.create({ schema, plugins }) })
  globalThis.noteText = () => view.state.doc.textContent && view.dom.innerHTML`

async function builtEditor(): Promise<string> {
  const input = path.resolve(import.meta.dirname, 'editor.js')
  const source = {
    name: 'editor',
    resolveId: (id: string) => (id === input ? id : null),
    load: (id: string) => (id === input ? EDITOR : null),
  }
  const built = await build({ configFile: false, logLevel: 'error', plugins: [source], build: { write: false, rollupOptions: { input } } })
  return 'output' in built && 'code' in built.output[0] ? built.output[0].code : ''
}

const NOTE = 'You wrote a text here that wasn’t sent'
const tab = (on: Page, name: string) => on.getByRole('tab', { name, exact: true })
async function openPage(on: Page, address: string): Promise<void> {
  await openNewTab(on)
  await on.getByRole('button', { name: 'Browser' }).click()
  await goTo(on, address)
}
async function goTo(on: Page, address: string): Promise<void> {
  const field = on.getByLabel('Address', { exact: true }).filter({ visible: true })
  await field.fill(address)
  await field.press('Enter')
}
/** Long enough for the app to notice what was written. */
const pause = (on: Page) => on.waitForTimeout(1500)
async function killAndRestart(app: Awaited<ReturnType<typeof sharedApp>>['app']): Promise<Page> {
  process.kill(app.pid, 'SIGKILL')
  await app.ended
  const { window } = await restartShared()
  return window
}

test('a page that was open when the app was killed has its fields filled as they were', async () => {
  let shown: unknown
  const editor = await builtEditor()
  const site = await serveSite(({ url = '' }, response) => {
    if (url.startsWith('/shows?')) shown = JSON.parse(decodeURIComponent(url.slice(7)))
    if (url === '/editor.js') response.setHeader('content-type', 'text/javascript')
    response.end({ '/editor.js': editor, '/ticket': TICKET }[url] ?? '')
  })
  onTestFinished(() => void site.stop())
  const { app, window } = await sharedApp()
  await openPage(window, `${site.address}/ticket`)
  await tab(window, 'Ticket').waitFor()
  await writeInPage(window, REPLY)
  await window.keyboard.press('Tab')
  await window.keyboard.press('Control+b')
  await window.keyboard.type('Ask Ben')
  await window.keyboard.press('Tab')
  await window.keyboard.type('05052026')
  await writeInPage(window, 'Yours, Cleo', 340)
  await writeInPage(window, 'Call Dag', 440)
  const written = [REPLY, '<p><strong>Ask Ben</strong></p>', '2026-05-05', 'Yours, Cleo', 'Call Dag']
  await expect.poll(() => shown).toEqual(written)
  await pause(window)
  const next = await killAndRestart(app)
  // Until now, the page of the killed app may have told it.
  shown = undefined
  await expect.poll(() => shown, { timeout: 20_000 }).toEqual(written)
  expect(await next.getByText(NOTE).count()).toBe(0)
  await pause(next)
  // It is asked about, too.
  await tab(next, 'Ticket').click({ button: 'middle' })
  await next.getByRole('dialog', { name: 'Leave this page?' }).getByRole('button', { name: 'Leave' }).click()
})

const MEMO = `<title>Memo</title><style>body, form { margin: 0 } a, button, div, textarea { display: block; box-sizing: border-box; width: 300px; height: 100px }</style>
  <div id="memo" contenteditable></div><textarea></textarea><a href="/price">Price</a><form method="post" action="/price"><button>Send</button></form><script>
  setInterval(() => fetch('/shows?' + encodeURIComponent(memo.innerText + '|' + document.querySelector('textarea').value)).catch(() => {}), 100)</script>`

test('whoever goes back to a page finds what they wrote there and didn’t send, formatted text included', async () => {
  let shown: string | undefined
  const site = await serveSite(({ url = '' }, response) => {
    if (url.startsWith('/shows?')) shown = decodeURIComponent(url.slice(7))
    response.end({ '/memo': MEMO, '/price': '<title>Price</title>' }[url] ?? '')
  })
  onTestFinished(() => void site.stop())
  const { window } = await sharedApp()
  await openPage(window, `${site.address}/memo`)
  await tab(window, 'Memo').waitFor()
  await writeInPage(window, 'Call Dag')
  await writeInPage(window, 'Ask Ben', 140)
  await expect.poll(() => shown).toBe('Call Dag|Ask Ben')
  const leaveAndReturn = async (below: number) => {
    await writeInPage(window, '', below)
    await tab(window, 'Price').waitFor()
    shown = undefined
    await window.getByRole('button', { name: 'Back', exact: true }).filter({ visible: true }).click()
  }
  await leaveAndReturn(240)
  await expect.poll(() => shown, { timeout: 10_000 }).toBe('Call Dag|Ask Ben')
  await pause(window)
  await leaveAndReturn(340)
  await tab(window, 'Memo').waitFor()
  await window.waitForTimeout(4000)
  // The browser itself fills plain fields.
  expect(shown).toBe('|Ask Ben')
})

test('a letter that is typed while the page still loads doesn’t cost the rest of what was entered', async () => {
  let shown: string | undefined
  let isSlow = false
  let load = () => {}
  const site = await serveSite(({ url = '' }, response) => {
    if (url.startsWith('/shows?')) shown = decodeURIComponent(url.slice(7))
    if (url === '/stamp' && isSlow) load = () => response.end()
    else response.end(url === '/memo' ? `${MEMO}<img src="/stamp">` : '')
  })
  onTestFinished(() => void site.stop())
  const { app, window } = await sharedApp()
  await openPage(window, `${site.address}/memo`)
  await tab(window, 'Memo').waitFor()
  await writeInPage(window, 'Call Dag')
  await writeInPage(window, 'Ask Ben', 140)
  await expect.poll(() => shown).toBe('Call Dag|Ask Ben')
  await pause(window)
  isSlow = true
  shown = undefined
  const next = await killAndRestart(app)
  await expect.poll(() => shown, { timeout: 20_000 }).toBe('|')
  await writeInPage(next, 'Buy', 140)
  await pause(next)
  expect(shown).toBe('|Buy')
  load()
  await expect.poll(() => shown).toBe('Call Dag|Buy')
  await next.keyboard.type(' tea')
  await expect.poll(() => shown).toBe('Call Dag|Buy tea')
})

/** The teacher's marks, with the class that the site has chosen. It tells what it holds. */
const marksOf = (names: string[]) =>
  `<title>Marks</title><style>body, table { margin: 0 } input { height: 40px }</style>
  <table>${names.map((name) => `<tr><td><input aria-label="Mark"></td><td>${name}</td></tr>`).join('')}</table><script>
  setInterval(() => fetch('/shows?' + Array.from(document.querySelectorAll('input'), ({ value }) => value)).catch(() => {}), 100)</script>`

test('marks don’t get into the list of another class', async () => {
  let shown = ''
  let names = ['Ann', 'Ben', 'Cleo']
  const site = await serveSite(({ url = '' }, response) => {
    if (url.startsWith('/shows?')) shown = url.slice(7)
    response.end(url === '/marks' ? marksOf(names) : '')
  })
  onTestFinished(() => void site.stop())
  const { app, window } = await sharedApp()
  await openPage(window, `${site.address}/marks`)
  await tab(window, 'Marks').waitFor()
  await writeInPage(window, '2', 20)
  await window.keyboard.press('Tab')
  await window.keyboard.type('3')
  await expect.poll(() => shown).toBe('2,3,')
  await pause(window)
  names = ['Dag', 'Eva', 'Finn']
  const next = await killAndRestart(app)
  await expect.poll(() => shown).toBe(',,')
  await next.waitForTimeout(5000)
  expect(shown).toBe(',,')
  expect(await next.getByText(NOTE).count()).toBe(0)
})

/** The site ends the sign-in when it likes. */
async function serveDesk() {
  const desk = { isSignedIn: true, shown: '' }
  const page = (title: string, rows: string) =>
    `<title>${title}</title><style>body { margin: 0 } a, button, input, textarea { display: block; width: 300px; height: 100px }</style>${rows}`
  const pages: Record<string, string> = {
    '/letter': page(
      'Letter',
      `<form method="post" action="/send"><textarea name="letter"></textarea><input name="to"><button>Send</button></form><a href="/price">Price</a>
      <script>setInterval(() => fetch('/shows?' + encodeURIComponent(document.querySelector('textarea').value)).catch(() => {}), 100)</script>`,
    ),
    '/price': page('Price', '<a href="/letter">Letter</a>'),
    '/sign-in': page(
      'Sign in',
      '<form method="post" action="/enter"><input name="user"><input type="password"><button>Sign in</button></form>',
    ),
  }
  const site = await serveSite(({ method, url = '' }, response) => {
    if (url.startsWith('/shows?')) desk.shown = decodeURIComponent(url.slice(7))
    if (url === '/enter') desk.isSignedIn = true
    if (method === 'POST') response.writeHead(303, { location: url === '/enter' ? '/letter' : desk.isSignedIn ? '/price' : '/sign-in' })
    else if (url === '/letter' && !desk.isSignedIn) response.writeHead(302, { location: '/sign-in' })
    response.end(pages[url])
  })
  onTestFinished(() => void site.stop())
  const signIn = async (on: Page, name: string) => {
    await tab(on, 'Sign in').waitFor()
    await writeInPage(on, name)
    await on.keyboard.press('Tab')
    await on.keyboard.type('sesame')
    await on.keyboard.press('Enter')
    await tab(on, 'Letter').waitFor()
  }
  return { address: site.address, desk, signIn }
}

test('after a sign-in in between, a longer text can only be copied, and only by who wrote it', async () => {
  const { address, desk, signIn } = await serveDesk()
  const { app, window } = await sharedApp()
  desk.isSignedIn = false
  await openPage(window, `${address}/letter`)
  await signIn(window, 'ann')
  await writeInPage(window, REPLY)
  await writeInPage(window, 'Ben', 140)
  await pause(window)

  desk.isSignedIn = false
  const next = await killAndRestart(app)
  await tab(next, 'Sign in').waitFor()
  await next.waitForTimeout(4000)
  expect(await next.getByText(NOTE).count()).toBe(0)
  await signIn(next, 'Ann')
  const note = next.getByRole('status').filter({ hasText: NOTE })
  await note.getByRole('button', { name: 'Copy' }).click()
  await note.getByRole('button', { name: 'Copied' }).waitFor()
  expect(await next.evaluate(() => navigator.clipboard.readText())).toBe(REPLY)
  expect([desk.shown, await note.textContent()]).toEqual(['', expect.not.stringContaining('Dear')])
  await note.getByRole('button', { name: 'Dismiss' }).click()
  await note.waitFor({ state: 'detached' })

  // The site only says so once the letter is sent.
  await writeInPage(next, REPLY)
  await pause(next)
  desk.isSignedIn = false
  await writeInPage(next, '', 240)
  await signIn(next, 'ann')
  await note.waitFor()
  desk.isSignedIn = false
  await next.getByRole('button', { name: 'Reload' }).filter({ visible: true }).click()
  await signIn(next, 'ben')
  await next.waitForTimeout(5000)
  expect([desk.shown, await note.count()]).toEqual(['', 0])
})

test('a letter that met no connection is there again, and whoever sends it or goes on by a link has left it', async () => {
  let isAway = true
  const letters: string[] = []
  let shown: string | undefined
  const site = await serveSite((request, response) => {
    if (request.url?.startsWith('/shows?')) shown = decodeURIComponent(request.url.slice(7))
    if (request.method !== 'POST') return response.end(request.url === '/form' ? LETTER : '<title>Price</title>')
    if (isAway) return request.socket.destroy()
    // Like many forums, it shows the same page again.
    request
      .on('data', (sent: Buffer) => letters.push(sent.toString()))
      .on('end', () => response.writeHead(303, { location: '/form' }).end())
  })
  onTestFinished(() => void site.stop())
  const { app, window } = await sharedApp()
  const isEmpty = async (on: Page) => {
    shown = undefined
    await expect.poll(() => shown).toBe('')
    await on.waitForTimeout(5000)
    expect([shown, await on.getByText(NOTE).count()]).toEqual(['', 0])
  }
  await openPage(window, `${site.address}/form`)
  await tab(window, 'Form').waitFor()
  await writeInPage(window, REPLY)
  await pause(window)
  const tryAgain = window.getByRole('button', { name: 'Try again' })
  await writeInPage(window, '', 140)
  await tryAgain.waitFor()
  shown = undefined
  await goTo(window, `${site.address}/form`)
  await expect.poll(() => shown, { timeout: 10_000 }).toBe(REPLY)

  await writeInPage(window, '', 140)
  await tryAgain.waitFor()
  isAway = false
  await tryAgain.click()
  await window.getByRole('button', { name: 'Send again' }).click()
  await expect.poll(() => letters).toEqual([`letter=${REPLY.replaceAll(' ', '+').replaceAll(',', '%2C')}`])
  await isEmpty(window)

  await writeInPage(window, REPLY)
  await pause(window)
  await writeInPage(window, '', 240)
  await tab(window, 'Price').waitFor()
  await goTo(window, `${site.address}/form`)
  await isEmpty(window)
  await isEmpty(await killAndRestart(app))
})
const LETTER = `<title>Form</title><style>body { margin: 0 } a, button, textarea { display: block; width: 300px; height: 100px }</style>
  <form method="post" action="/send"><textarea name="letter"></textarea><button>Send</button></form><a href="/price">Price</a>
  <script>setInterval(() => fetch('/shows?' + encodeURIComponent(document.querySelector('textarea').value)).catch(() => {}), 100)</script>`

const ROWS = '<style>body { margin: 0 } a, button, textarea { display: block; width: 300px; height: 100px }</style>'
const DESK: Record<string, string> = {
  '/order': `<title>Order</title>${ROWS}<button onclick="window.open('/comment', '', 'width=400,height=400')">Comment</button>`,
  '/comment': `<title>Comment</title>${ROWS}<textarea></textarea><button onclick="window.close()">Done</button>`,
}

test('a pop-up that is done with what was written closes itself without a question', async () => {
  const site = await serveSite(({ url = '' }, response) => response.end(DESK[url]))
  onTestFinished(() => void site.stop())
  const { window } = await sharedApp()
  const tab = (name: string) => window.getByRole('tab', { name, exact: true })
  await openNewTab(window)
  await window.getByRole('button', { name: 'Browser' }).click()
  await window.getByLabel('Address', { exact: true }).filter({ visible: true }).fill(`${site.address}/order`)
  await window.keyboard.press('Enter')
  await tab('Order').waitFor()
  await writeInPage(window, '')
  await tab('Comment').waitFor()
  await writeInPage(window, REPLY)
  await writeInPage(window, '', 140)
  await expect.poll(() => tab('Comment').count()).toBe(0)
})

test('closing tabs in a row doesn’t answer the question about a half-written page, and a closed tab has forgotten its text', async () => {
  const site = await serveSite(({ url = '' }, response) => response.end(`<title>Page ${url}</title>${ROWS}<textarea></textarea>`))
  onTestFinished(() => void site.stop())
  const { app, window } = await sharedApp()
  const tab = (name: string) => window.getByRole('tab', { name: `Page /${name}`, exact: true })
  for (const name of ['one', 'two', 'three']) {
    await openNewTab(window)
    await window.getByRole('button', { name: 'Browser' }).click()
    await window.getByLabel('Address', { exact: true }).filter({ visible: true }).fill(`${site.address}/${name}`)
    await window.keyboard.press('Enter')
    await tab(name).waitFor()
  }
  await tab('two').click()
  await writeInPage(window, REPLY)
  // Long enough for the app to keep it.
  await window.waitForTimeout(1500)
  const question = window.getByRole('dialog', { name: 'Leave this page?' })
  await window.keyboard.press('Control+w')
  await question.waitFor()
  await window.keyboard.press('Control+w')
  await window.waitForTimeout(1000)
  await question.getByRole('button', { name: 'Leave' }).click()
  await expect.poll(() => tab('two').count()).toBe(0)

  await window.waitForTimeout(5000)
  await window.keyboard.press('Control+Shift+t')
  await tab('two').waitFor()
  await window.waitForTimeout(5000)
  const files = globSync(path.join(app.home, 'data/**/page-entries.json'))
  expect(files.map((file) => readFileSync(file, 'utf8'))).toEqual([expect.not.stringContaining('Dear Ann')])
})
