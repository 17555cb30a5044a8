import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { locateBrowser } from '@tesselwick/desktop/chromium/locate.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { chromium } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import type { BrowserViewManager } from '../base/browser-view-manager.ts'
import { withinCall } from '../base/turns/call-context.ts'
import type { ShellCommandContext } from '../shell/contracts.ts'
import { CHAT, createChatDisk } from '../shell/file-system/chat-disk.fixture.ts'
import { shellFs } from '../shell/file-system/shell-fs.ts'
import { createBrowserOfCalls } from './browser-of-calls.ts'
import type { ChatTabs } from './chat-tabs/contracts.ts'
import { closeSocketDir } from './program/daemons.ts'
import { agentBrowserSocketDir } from './program/places.ts'

const PAGES: Record<string, string> = {
  '/': `<title>Order</title>
    <label>Size <select>${Array.from({ length: 9 }, (_, index) => `<option>Number ${index}</option>`).join('')}</select></label>
    <button id="save">Save</button><output id="said"></output><a href="/next">Next</a>
    <script>save.onclick = () => { said.textContent = 'Saved'; save.insertAdjacentHTML('afterend', '<button>Undo</button>') }</script>`,
  '/next': '<title>Next</title><p role="status">Sign in first</p><button>Sign in</button>',
}

/** Opens a browser in which the program controls the pages directly, without the app. */
async function openBrowser() {
  const profile = mkdtempSync(path.join(tmpdir(), 'pages-'))
  const context = await chromium.launchPersistentContext(profile, {
    args: ['--remote-debugging-port=0'],
    chromiumSandbox: false,
    executablePath: locateBrowser(undefined),
  })
  const site = createServer((request, response) => response.end(PAGES[request.url ?? ''] ?? ''))
  await new Promise<void>((listening) => site.listen(0, '127.0.0.1', listening))
  onTestFinished(async () => {
    site.close()
    await context.close()
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 })
  })
  const [port, socket] = readFileSync(path.join(profile, 'DevToolsActivePort'), 'utf8').split('\n')
  const sendCommand = async (_: string, method: string, params?: object) => {
    const page = await context.newCDPSession(context.pages().at(-1)!)
    return page.send(method as 'Runtime.evaluate', params as never)
  }
  return {
    bridgeAddress: () => `ws://127.0.0.1:${port}${socket}`,
    browser: () => ({ getTargetUrl: () => undefined, hasNoWindow: false, sendCommand }) as unknown as BrowserViewManager,
    site: `http://127.0.0.1:${(site.address() as AddressInfo).port}`,
  }
}

test('a shell call ends with what its last step changed on the page', async () => {
  const { site, ...services } = await openBrowser()
  onTestFinished(() => closeSocketDir(agentBrowserSocketDir()))
  const tabs = {
    lastActOf: () => undefined,
    tabsActedInBy: () => ['its tab'],
    takePageNews: () => [],
    takePopups: () => [],
    takeTabNews: () => [],
  }
  const calls = createBrowserOfCalls({ ...services, tabs: tabs as unknown as ChatTabs })
  const layout = await createChatDisk().layout()
  const { fs } = await shellFs(layout)
  const context = { cwd: layout.chat.shellRoot, env: new Map(), fs, stdin: new Uint8Array() } as unknown as ShellCommandContext
  const of = { chatId: CHAT, sessionId: StoreId.newSessionId() }
  const command = calls.command({ ...of, layout, role: 'chat' })
  async function pageAfter(...lines: string[]) {
    const left: { current?: unknown } = {}
    for (const line of lines) {
      const done = await withinCall({ browserFollowUp: left }, () => command.execute(line.split(' '), context))
      expect(done).toMatchObject({ exitCode: 0, stderr: '' })
    }
    const call = { ...of, isRunning: false, signal: new AbortController().signal }
    return (await calls.follow(left.current, call as never)).pageAfter
  }

  const opened = await pageAfter(`open ${site}/`)
  expect(opened).toMatchObject({ after: 'open', kind: 'full', url: `${site}/` })
  expect(opened?.text).toMatch(/9 options, chosen with `select @e\d+ <name>`: Number 0 \[selected\], Number 1/)
  expect(await pageAfter('click #save')).toMatchObject({ kind: 'delta', said: 'Saved', text: expect.stringContaining('"Undo"') })
  expect(await pageAfter('click #save', 'snapshot')).toBeUndefined()
  expect(await pageAfter('click a')).toMatchObject({ kind: 'full', said: 'Sign in first', text: expect.stringContaining('"Sign in"') })
  expect(await pageAfter('press b')).toMatchObject({ after: 'press', kind: 'unchanged' })
})
