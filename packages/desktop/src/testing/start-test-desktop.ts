import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { build } from 'vite'
import { onTestFinished } from 'vitest'
import { locateBrowser } from '../chromium/locate.ts'
import { startDesktop } from '../index.ts'
import type { DesktopOptions } from '../types/desktop.ts'
import type { AppWindow, WindowEvents, WindowOptions } from '../types/windows.ts'

/**
 * What `index.html` adds to the browser's own policy for an isolated app, as the content of `<meta http-equiv="Content-Security-Policy">`.
 * Nobody can then create further policies for markup and scripts.
 */
export const CONTENT_POLICY_META = "trusted-types default dompurify vue; form-action 'self'"

const PAGE = `<!doctype html><html><head><title>Test</title>
<meta http-equiv="Content-Security-Policy" content="${CONTENT_POLICY_META}">
</head><body style="margin:0"><input id="own"><div id="slot"></div><script type="module" src="./page.ts"></script></body></html>`

/** Makes everything that a window's page can use a global of the page. */
const SCRIPT = ['trusted-types', 'boot', 'port', 'ask-sync', 'file-path', 'files-at-hand', 'guest-element']
  .map(
    (name, index) =>
      `import * as m${index} from '${path.resolve(import.meta.dirname, '../page')}/${name}.ts'; Object.assign(window, m${index})`,
  )
  .join('\n')

/**
 * Creates a folder with a small built interface and a home, so that no browser writes into the person's home. The caller removes it. The
 * page also runs `script`.
 */
export async function createTestHome(script = '') {
  const folder = await mkdtemp(path.join(tmpdir(), 'tesselwick-desktop-'))
  for (const [name, at] of Object.entries({ HOME: '', XDG_DATA_HOME: 'data', XDG_CONFIG_HOME: 'config', XDG_CACHE_HOME: 'cache' }))
    process.env[name] = path.join(folder, at)
  await writeFile(path.join(folder, 'index.html'), PAGE)
  await writeFile(path.join(folder, 'page.ts'), `${SCRIPT}\n${script}`)
  const interfaceFolder = path.join(folder, 'interface')
  await build({ root: folder, configFile: false, logLevel: 'error', build: { outDir: interfaceFolder, minify: false } })
  return { folder, interfaceFolder, remove: () => rm(folder, { recursive: true, force: true, maxRetries: 5 }) }
}

export type TestHome = Awaited<ReturnType<typeof createTestHome>>

function testOptions(home: TestHome, changed: Partial<DesktopOptions> = {}): DesktopOptions {
  return {
    appName: 'Tesselwick',
    profileFolder: path.join(home.folder, 'browser'),
    interfaceFolder: home.interfaceFolder,
    logger: silentLogger,
    run: () => Promise.reject(new Error('No program runs in this test')),
    headless: true,
    ...changed,
  }
}

export const startTestDesktop = (home: TestHome, changed?: Partial<DesktopOptions>) => startDesktop(testOptions(home, changed))

/** Creates a program that takes the browser's place. */
export async function programOf(home: TestHome, name: string, script: string) {
  const file = path.join(home.folder, name)
  await writeFile(file, `#!/bin/bash\n${script}`)
  await chmod(file, 0o755)
  return file
}

/** Makes the installed browser behave like an older one, or like one whose features a rule switches off. */
export const withoutIsolatedApps = (home: TestHome) =>
  programOf(
    home,
    'without-isolated-apps',
    `for one; do [[ "$one" == --enable-features=* ]] || kept+=("$one"); done; exec "${locateBrowser(undefined)}" "\${kept[@]}"`,
  )

/** Resolves with the next event of that name. */
export const heard = <Name extends keyof WindowEvents>(window: AppWindow, name: Name) =>
  new Promise<WindowEvents[Name]>((resolve) => {
    const stop = window.on(name, (event) => {
      stop()
      resolve(event)
    })
  })

/** Opens a window that closes with the test, and waits until it has loaded. */
export async function openWindow(desktop: Awaited<ReturnType<typeof startDesktop>>, options: Partial<WindowOptions> = {}) {
  const window = await desktop.windows.open({ bootValues: {}, ...options })
  onTestFinished(() => window.close())
  await heard(window, 'ready')
  return window
}

/** What a page can still do to its own window, although the browser keeps it from other sites. */
export const WAYS_TO_NOWHERE = [
  ['is emptied', `location.href = 'about:blank'`],
  ['shows data of its own', `location.href = URL.createObjectURL(new Blob(['x'], { type: 'text/html' }))`],
  ['sends a form', `slot.innerHTML = '<form method="post" action="/sent">'; slot.firstChild.submit()`],
] as const

/** A page that is navigating away may not answer any more. */
export const tryWay = (window: AppWindow, way: string) => window.run(way).catch(() => {})

/** Serves a site on loopback that the app doesn't know. */
export async function serveSite(answer: (request: IncomingMessage, response: ServerResponse) => void) {
  const asked: string[] = []
  const server = http.createServer((request, response) => {
    asked.push(request.url ?? '')
    response.setHeader('content-type', 'text/html')
    answer(request, response)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  return { port, asked, address: `http://127.0.0.1:${port}`, stop: () => server.close() }
}
