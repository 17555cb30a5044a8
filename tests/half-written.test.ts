import { globSync } from 'node:fs'
import path from 'node:path'
import { serveSite } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import type { Page } from 'playwright-core'
import { build } from 'vite'
import { expect, onTestFinished, test } from 'vitest'
import { openNewTab, say } from './app/chat-app.ts'
import { restartShared, sharedApp, sharedChatApp } from './app/shared-app.ts'

const shell = (command: string) => ({ tool: 'bash', input: { activity: 'Looking', explanation: 'Looking', command, yieldMs: 120_000 } })

/** Shows another ticket without loading a page, as most ticket systems do. The reply box is gone then. */
const TICKETS = `<title>Tickets</title><body style="margin: 0"><div id="view"><textarea id="reply" style="height: 200px"></textarea></div>
  <button id="next" onclick="view.textContent = 'Another ticket'">Next</button>
  <script>setInterval(() => fetch('/shows?' + encodeURIComponent(view.textContent || reply.value)).catch(() => {}), 100)</script>`
const REPLY = 'Dear Ann, we can send you another one on Monday if that is early enough'

/** Writes into the field that is so many pixels below the top of the visible page. */
async function writeInPage(window: Page, words: string, below = 40): Promise<void> {
  const place = (await window.getByRole('region', { name: 'Page' }).boundingBox())!
  await window.mouse.click(place.x + 40, place.y + below)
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

/** Keeps what is written by itself. */
const NOTES = `<title>Notes</title><body style="margin: 0"><textarea style="height: 200px" oninput="localStorage.notes = value"></textarea>
  <script>document.querySelector('textarea').value = localStorage.notes ?? ''</script>`
const SIGN_IN = `<title>Sign in</title><style>body { margin: 0 } input { height: 100px }</style><form action="/enter"><input name="name"></form>`

test('what was written in a page waits until the person has signed in again and wants it back', async () => {
  let shown: unknown
  let key = 'first'
  const welcomes: boolean[] = []
  const editor = await builtEditor()
  const site = await serveSite(({ headers, url = '' }, response) => {
    if (url.startsWith('/shows?')) shown = JSON.parse(decodeURIComponent(url.slice(7)))
    // Like most sites, it doesn't say when the sign-in ends.
    if (url.startsWith('/enter')) response.writeHead(302, { location: '/ticket', 'set-cookie': `key=${key}; HttpOnly` })
    if (url === '/editor.js') response.setHeader('content-type', 'text/javascript')
    const isWelcome = headers.cookie?.includes(`key=${key}`) ?? false
    if (url === '/ticket') welcomes.push(isWelcome)
    if (url === '/ticket' && !isWelcome) response.writeHead(302, { location: '/sign-in' })
    response.end({ '/editor.js': editor, '/notes': NOTES, '/sign-in': SIGN_IN, '/ticket': TICKET }[url] ?? '')
  })
  onTestFinished(() => void site.stop())
  const tab = (on: Page, name: string) => on.getByRole('tab', { name, exact: true })
  const signIn = async (on: Page) => {
    await tab(on, 'Sign in').waitFor()
    await writeInPage(on, 'ann@choir.test')
    // Long enough for the app to notice it.
    await on.waitForTimeout(1500)
    await on.keyboard.press('Enter')
    await tab(on, 'Ticket').waitFor()
  }
  const { app, window } = await sharedApp()
  const open = async (at: string) => {
    await openNewTab(window)
    await window.getByRole('button', { name: 'Browser' }).click()
    await window
      .getByLabel('Address', { exact: true })
      .filter({ visible: true })
      .fill(site.address + at)
    await window.keyboard.press('Enter')
  }
  await open('/notes')
  await tab(window, 'Notes').waitFor()
  await writeInPage(window, REPLY)
  await window.waitForTimeout(1500)
  await open('/ticket')
  await signIn(window)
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
  await window.waitForTimeout(1500)

  key = 'second'
  process.kill(app.pid, 'SIGTERM')
  await app.ended
  shown = undefined
  const { app: nextApp, window: next } = await restartShared()
  await signIn(next)
  const note = next.getByRole('status').filter({ hasText: 'wasn’t sent' })
  await note.getByText('Dear Ann, we can send you').waitFor()
  expect(shown).toEqual(['', '', '', '', ''])
  await note.getByRole('button', { name: 'Copy' }).click()
  expect(await next.evaluate(() => navigator.clipboard.readText())).toContain(REPLY)
  await note.getByRole('button', { name: 'Put back' }).click()
  await note.waitFor({ state: 'detached' })
  await expect.poll(() => shown).toEqual(written)
  // Long enough for the app to keep the sign-in.
  await next.waitForTimeout(8000)

  await tab(next, 'Notes').click()
  await next.waitForTimeout(6000)
  expect(await note.count()).toBe(0)
  await tab(next, 'Ticket').click()

  // The site hasn't ended this sign-in.
  process.kill(nextApp.pid, 'SIGTERM')
  await nextApp.ended
  welcomes.length = 0
  const { app: lastApp, window: last } = await restartShared()
  await expect.poll(() => welcomes).toEqual([true])
  await last.getByRole('status').getByRole('button', { name: 'Dismiss' }).click()
  await expect.poll(() => globSync(path.join(lastApp.home, 'data/**/page-entries/*'))).toEqual([])
})

test('a letter that couldn’t be sent for lack of a connection can be put back, until it was sent', async () => {
  let isAway = true
  const letters: string[] = []
  const site = await serveSite((request, response) => {
    if (request.method !== 'POST') return response.end(`<title>Form</title>${LETTER}`)
    if (isAway) return request.socket.destroy()
    request.on('data', (sent: Buffer) => letters.push(sent.toString())).on('end', () => response.end('<title>Thanks</title>'))
  })
  onTestFinished(() => void site.stop())
  const { window } = await sharedApp()
  const tab = (name: string) => window.getByRole('tab', { name, exact: true })
  const address = window.getByLabel('Address', { exact: true }).filter({ visible: true })
  const goToForm = async () => {
    await address.fill(`${site.address}/form`)
    await address.press('Enter')
    await tab('Form').waitFor()
  }
  const send = async () => {
    await window.keyboard.press('Tab')
    await window.keyboard.press('Enter')
  }
  await openNewTab(window)
  await window.getByRole('button', { name: 'Browser' }).click()
  await goToForm()
  await writeInPage(window, REPLY)
  await window.waitForTimeout(1500)
  await send()
  await tab('Form').waitFor({ state: 'detached' })

  isAway = false
  await goToForm()
  const note = window.getByRole('status').filter({ hasText: 'wasn’t sent' })
  await note.getByRole('button', { name: 'Put back' }).click()
  await note.waitFor({ state: 'detached' })
  await writeInPage(window, '')
  await send()
  await tab('Thanks').waitFor()
  expect(letters).toEqual([`letter=${REPLY.replaceAll(' ', '+').replaceAll(',', '%2C')}`])
  await goToForm()
  await window.waitForTimeout(500)
  expect(await note.count()).toBe(0)
})
const LETTER = `<style>body { margin: 0 } textarea { display: block; width: 300px; height: 100px }</style>
  <form method="post" action="/send"><textarea name="letter"></textarea><button>Send</button></form>`

test('what was written is offered again however its page went, until the site has taken it', async () => {
  let shown: string | undefined
  let hasEnded = false
  let isRefused = false
  const site = await serveSite(({ method, url = '' }, response) => {
    if (url.startsWith('/shows?')) shown = decodeURIComponent(url.slice(7))
    if (method === 'POST') response.writeHead(303, { location: isRefused ? '/sign-in' : '/price' })
    response.end(url === '/ended' ? String(hasEnded) : DESK[url.replace(/[?]$/, '')])
  })
  onTestFinished(() => void site.stop())
  const { window } = await sharedApp()
  const tab = (on: Page, name: string) => on.getByRole('tab', { name, exact: true }).waitFor()
  const press = async (on: Page, row: number) => {
    const place = (await on.getByRole('region', { name: 'Page' }).boundingBox())!
    await on.mouse.click(place.x + 40, place.y + 100 * row + 40)
  }
  const putBack = async (on: Page) => {
    const note = on.getByRole('status').filter({ hasText: 'wasn’t sent' })
    await note.getByRole('button', { name: 'Put back' }).click()
    await note.waitFor({ state: 'detached' })
    await expect.poll(() => shown).toBe(REPLY)
  }
  const open = async (on: Page) => {
    await on.getByLabel('Address', { exact: true }).filter({ visible: true }).fill(`${site.address}/report`)
    await on.keyboard.press('Enter')
    await tab(on, 'Report')
  }
  await openNewTab(window)
  await window.getByRole('button', { name: 'Browser' }).click()
  await open(window)
  await writeInPage(window, REPLY)
  await window.waitForTimeout(1500)

  // The page notices that by itself.
  hasEnded = true
  await tab(window, 'Sign in')
  hasEnded = false
  await press(window, 0)
  await tab(window, 'Report')
  await putBack(window)

  isRefused = true
  await press(window, 1)
  await tab(window, 'Sign in')
  isRefused = false
  await press(window, 0)
  await tab(window, 'Report')
  await putBack(window)

  await press(window, 2)
  await tab(window, 'Price')
  shown = undefined
  await window.getByRole('button', { name: 'Back', exact: true }).filter({ visible: true }).click()
  // The browser itself puts it back.
  await expect.poll(() => shown).toBe(REPLY)
  await window.waitForTimeout(2500)
  const { window: next } = await restartShared()
  await tab(next, 'Report')
  await putBack(next)

  await press(next, 1)
  await tab(next, 'Price')
  await open(next)
  // Longer than a site has for showing what it has kept itself.
  await next.waitForTimeout(5000)
  expect(await next.getByRole('status').filter({ hasText: 'wasn’t sent' }).count()).toBe(0)
})
const ROWS = '<style>body { margin: 0 } a, button, textarea { display: block; width: 300px; height: 100px }</style>'
const DESK: Record<string, string> = {
  '/report': `<title>Report</title>${ROWS}<form method="post" action="/save"><textarea name="report"></textarea><button>Save</button></form>
    <a href="/price">Price</a><script>setInterval(async () => {
      await fetch('/shows?' + encodeURIComponent(document.querySelector('textarea').value))
      if (await (await fetch('/ended')).text() === 'true') location.replace('/sign-in')
    }, 200)</script>`,
  '/sign-in': `<title>Sign in</title>${ROWS}<form action="/report"><button>Sign in</button><input type="password"></form>`,
  '/price': '<title>Price</title>',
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

test('closing tabs in a row doesn’t answer the question about a half-written page, and who reopens one that was left has its text again', async () => {
  const site = await serveSite(({ url = '' }, response) => response.end(`<title>Page ${url}</title>${ROWS}<textarea></textarea>`))
  onTestFinished(() => void site.stop())
  const { window } = await sharedApp()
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
  await window.getByRole('status').getByRole('button', { name: 'Put back' }).click()
})
