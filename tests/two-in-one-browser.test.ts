import { serveSite } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import { expect, onTestFinished, test } from 'vitest'
import { say } from './app/chat-app.ts'
import { sharedChatApp } from './app/shared-app.ts'

const shell = (command: string) => ({ tool: 'bash', input: { activity: 'Looking', explanation: 'Looking', command, yieldMs: 120_000 } })

/** Tells the site what is in its field, all the time. */
const FORM = `<title>Form</title><body style="margin: 0"><form action="/sent"><textarea id="words" style="height: 200px"
  onfocus="fetch('/caret')" onkeydown="if (event.key === 'Enter') form.requestSubmit()"></textarea></form><a href="/left">On</a> <a id="bill" href="/bill">Bill</a>
  <script>setInterval(() => fetch('/typed?' + encodeURIComponent(words.value)).catch(() => {}), 100)</script>`

/** What an agent may not do in the page in which the person is writing. */
const REFUSED = [
  "fill '#words' AGENT",
  "type '#words' AGENT",
  'press Enter',
  'keyboard type AGENT',
  'click a',
  `eval "words.value = 'AGENT'"`,
  `eval "location.href = '/left'"`,
  'reload',
  'back',
  "download '#bill' bill.txt",
]

test(
  'a person writes in a page while an agent works there and in other tabs of its site: nothing is mixed, left or stays set',
  { timeout: 300_000 },
  async () => {
    let written = ''
    const site = await serveSite(({ url = '' }, response) => {
      const said = decodeURIComponent(/^\/typed\?(.+)/.exec(url)?.[1] ?? '')
      // The agent has a page of its own with the same form.
      if (said.startsWith('on')) written = said
      if (url === '/bill') response.setHeader('content-disposition', 'attachment; filename="bill.txt"')
      response.end(url.startsWith('/form') ? FORM : `<title>Page ${url}</title>`)
    })
    onTestFinished(() => void site.stop())
    const { provider, window } = await sharedChatApp({ title: 'Papers' })

    const own = ["fill '#words' Mine", "get value '#words'", "download '#bill' bill.txt", 'reload', 'press Tab']
    const theirTab = `$(agent-browser tab list | grep -o 't[0-9]*\\] Form - [^?]*$' | cut -d']' -f1)`
    const commands = [...REFUSED, 'snapshot -i', `open ${site.address}/form?own`, ...own, `tab ${theirTab}`, 'set offline on']
    const isWriting = Promise.withResolvers<void>()
    provider.answer({ parts: [shell(`agent-browser open ${site.address}/form`)] }, async () => {
      await isWriting.promise
      return { parts: [shell(commands.map((words) => `echo "== next"; agent-browser ${words} 2>&1`).join('\n'))] }
    })
    provider.answer('All done.')
    await window.getByRole('textbox', { name: 'New chat' }).click()
    await say(window, 'Fill in the form')
    await window.getByRole('button', { name: 'Open Form' }).click()
    const page = window.getByRole('region', { name: 'Page' })
    // Only a page that has been drawn takes a click. The person writes once they see the caret.
    await expect
      .poll(async () => {
        await page.click({ force: true, position: { x: 40, y: 40 } })
        return site.asked
      })
      .toContain('/caret')
    let typed = ''
    const goOn = async () => {
      await window.keyboard.type('on and on ', { delay: 40 })
      typed += 'on and on '
    }
    await goOn()
    isWriting.resolve()
    while (!(await window.getByText('All done.').count())) await goOn()

    const toolResults = provider.requests.flatMap(({ body }) => (body.messages ?? []) as { content: unknown; role: string }[])
    const [, ...told] = JSON.stringify(toolResults.findLast(({ role }) => role === 'tool')?.content).split('== next')
    expect(told).toHaveLength(commands.length)
    expect(REFUSED.filter((_, index) => !/The user (?:is|has) /.test(told[index]))).toEqual([])
    const [seen, opened, filled, value, bill] = told.slice(REFUSED.length)
    expect([seen, opened]).toEqual([expect.stringContaining('on and on'), expect.stringContaining('This opened in a new tab')])
    expect([filled, value, bill]).toEqual(['Done', 'Mine', 'bill.txt'].map((words) => expect.stringContaining(words) as unknown))
    expect(told.at(-1)).toContain('Done')
    // The site hears of the last letters only if the page is online again.
    await expect.poll(() => written).toBe(typed)
    expect(site.asked.filter((path) => /^\/(?:left|sent)/.test(path))).toEqual([])
  },
)

const TWO_FIELDS = `<title>Two fields</title><body style="margin: 0"><form action="/sent"><textarea id="words" style="display: block; height: 200px"
  onfocus="fetch('/caret')"></textarea><input id="who"><button>Send</button></form>
  <script>oninput = () => fetch('/typed?' + encodeURIComponent(words.value + '|' + who.value))</script>`

test('who pauses in a form while an agent fills in another field of it writes on where they were', async () => {
  const site = await serveSite(({ url = '' }, response) => response.end(url === '/form' ? TWO_FIELDS : ''))
  onTestFinished(() => void site.stop())
  const { provider, window } = await sharedChatApp({ title: 'Papers' })
  const isWritten = Promise.withResolvers<void>()
  const fill = () => ({ parts: [shell(`sleep 3; agent-browser fill '#who' Ann`)] })
  provider.answer({ parts: [shell(`agent-browser open ${site.address}/form`)] }, async () => {
    await isWritten.promise
    return fill()
  })
  // The first time, the agent is told of the text.
  provider.answer(fill(), 'All done.')
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Fill in my name while I write')
  await window.getByRole('button', { name: 'Open Two fields' }).click()
  await expect
    .poll(async () => {
      await window.getByRole('region', { name: 'Page' }).click({ force: true, position: { x: 40, y: 40 } })
      return site.asked
    })
    .toContain('/caret')
  await window.keyboard.type('We are twelve.')
  isWritten.resolve()
  await window.getByText('All done.').first().waitFor()
  await window.keyboard.press('Enter')
  await window.keyboard.type('Please send the bill to me.')
  const typed = () => decodeURIComponent(site.asked.findLast((path) => path.startsWith('/typed?'))?.slice(7) ?? '')
  await expect.poll(typed).toBe('We are twelve.\nPlease send the bill to me.|Ann')
  expect(site.asked.filter((path) => path.startsWith('/sent'))).toEqual([])
})
