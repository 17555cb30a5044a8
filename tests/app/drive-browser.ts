import { once } from 'node:events'
import { globSync, readFileSync } from 'node:fs'
import { chmod, mkdir, writeFile } from 'node:fs/promises'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { locateBrowser } from '@tesselwick/desktop/chromium/locate.ts'
import { chromium, type Browser } from 'playwright-core'
import { WebSocket, WebSocketServer } from 'ws'

/** With eight cores full of tests, Playwright's half a minute is too short for some waits. One that succeeds takes no longer because of this limit. */
const PATIENCE_MS = 60_000

/**
 * Extra arguments for the browser. Network and drawing run in its own process, because starting separate ones would take a fifth of the
 * whole start. It also doesn't need the process from which others are forked.
 */
const STARTED_LIGHT = `for one; do
  shift
  case "$one" in --enable-features=*) one="$one,NetworkServiceInProcess2" ;; esac
  set -- "$@" "$one"
done`

/** Writes a program that starts the installed browser in a way that a test can connect to it in addition to the app. */
export async function writeOpenBrowser(folder: string): Promise<string> {
  // In its own folder, because agents can't change anything next to the browser's program.
  const file = path.join(folder, 'browser/browser')
  await mkdir(path.dirname(file), { recursive: true })
  await writeFile(
    file,
    `#!/bin/sh\n${STARTED_LIGHT}\nexec '${locateBrowser(undefined)}' --in-process-gpu --no-unsandboxed-zygote --remote-debugging-port=0 "$@"\n`,
  )
  await chmod(file, 0o755)
  return file
}

type Attached = { browser: Browser; detach: () => Promise<void> }

/**
 * Attaches Playwright to the browser whose profile is somewhere below `folder`. With `seesNetwork`, every window reports to it whatever it
 * loads and receives, which can take longer than the app's own work.
 */
export async function attachToBrowser(folder: string, signal: AbortSignal, { seesNetwork = true } = {}): Promise<Attached> {
  let told: string[] = []
  while (told.length < 2) {
    signal.throwIfAborted()
    const [file] = globSync(path.join(folder, '**/DevToolsActivePort'))
    told = file ? readFileSync(file, 'utf8').trim().split('\n') : []
    if (told.length < 2) await wait(20)
  }
  const [port, place] = told

  // Playwright only knows pages. The windows of an isolated app have another type, so present them as pages.
  const relay = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  relay.on('connection', (near) => {
    const far = new WebSocket(`ws://127.0.0.1:${port}${place}`, { perMessageDeflate: false, maxPayload: 1024 ** 3 })
    const isOpen = once(far, 'open').then(
      () => true,
      () => false,
    )
    // Windows only reload by themselves, and refuse to when the browser wants it.
    const passed = (text: string) =>
      (seesNetwork ? text : text.replace('"method":"Network.enable"', '"method":"Network.disable"')).replace(
        /"method":"Page\.reload"(?:,"params":\{\})?/,
        '"method":"Runtime.evaluate","params":{"expression":"location.reload()"}',
      )
    near.on('message', (data: Buffer) => void isOpen.then((open) => open && far.send(passed(data.toString()))))
    far.on('message', (data: Buffer) => near.send(data.toString().replaceAll('"type":"app"', '"type":"page"')))
    far.on('close', () => near.close()).on('error', () => near.close())
    near.on('close', () => far.close())
  })
  await once(relay, 'listening')
  const browser = await chromium.connectOverCDP(`ws://127.0.0.1:${(relay.address() as AddressInfo).port}`)
  for (const context of browser.contexts()) context.setDefaultTimeout(PATIENCE_MS)
  return {
    browser,
    async detach() {
      await browser.close()
      relay.close()
    },
  }
}
