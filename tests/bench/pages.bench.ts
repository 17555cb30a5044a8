// What a page beside a chat costs, compared with a plain tab in the same browser.
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { RPCHandler } from '@orpc/server/websocket'
import { startDesktop } from '@tesselwick/desktop/index.ts'
import { CONTENT_POLICY_META } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { chromium } from 'playwright-core'
import { bundleScript } from '../../build/classic-scripts.ts'
import { pacedPort } from '../../main/app/rpc/paced-port.ts'
import type { ProcedureContext } from '../../main/base/procedures.ts'
import { runProgram } from '../../main/base/run-program.ts'
import { createGuestProcedures } from '../../main/guests/procedures.ts'
import { createBrowserViewManager } from '../../main/guests/view-manager.ts'
import { measure } from './measure.ts'

/**
 * The first measurement opens the pages on both sides, and the check after it throws unless
 * openPage has run exactly this many times. This number has to change together with the number of
 * runs that measure makes there.
 */
const PARKED = 10
const IDLE_MS = 2000
/** Between two pages, a person reads. */
const READING_MS = 700
/**
 * The load event doesn't fire again for a page that has already loaded, so in that case the
 * promise resolves at once instead of waiting forever.
 */
const LOADED = `new Promise((resolve) => document.readyState === 'complete' ? resolve(1) : addEventListener('load', () => resolve(1)))`
/**
 * The endless animation gives a browser something to draw for as long as it treats the page as
 * visible. The button covers the square from 0,0 to 100,100, so a click at 50,50 hits its middle.
 */
const PAGE = `<!doctype html><title>Page</title><style>@keyframes turn { to { rotate: 1turn } }i { display: block; width: 9px; height: 9px; background: red; animation: turn 1s infinite }</style>
  <button style="position:absolute;left:0;top:0;width:100px;height:100px" onclick="this.textContent = Number(this.textContent) + 1">0</button><i></i>`

const folder = mkdtempSync(path.join(tmpdir(), 'tesselwick-bench-'))
const site = createServer((_request, response) => response.writeHead(200, { 'content-type': 'text/html' }).end(PAGE))
await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`

/**
 * The entry is written to disk before it is bundled. It imports by absolute path, because a
 * relative one would be resolved from the temporary folder.
 */
const pool = path.join(folder, 'pool.ts')
writeFileSync(
  pool,
  `import { initBrowserPool } from '${path.resolve(import.meta.dirname, '../../src/client/common/pages/init-browser-pool.ts')}'\ninitBrowserPool()`,
)
writeFileSync(path.join(folder, 'pool.js'), await bundleScript(pool))
writeFileSync(
  path.join(folder, 'index.html'),
  `<!doctype html><title>Bench</title>${CONTENT_POLICY_META}<body><script src="./pool.js"></script>`,
)

const desktop = await startDesktop({
  appName: 'Bench',
  profileFolder: path.join(folder, 'profile'),
  interfaceFolder: folder,
  logger: silentLogger,
  run: runProgram,
  headless: true,
})
const pages = createBrowserViewManager({ desktop: () => desktop, partition: () => 'persist:bench', logger: silentLogger })
const handler = new RPCHandler<ProcedureContext>({ browser: createGuestProcedures(pages) })
// This is registered before the window opens, so a port that the page opens while it loads already
// has a handler. The cast is needed because the context carries only webContentsId.
desktop.bridge.onPort((from, port) => handler.upgrade(pacedPort(port), { context: { webContentsId: from.id } as ProcedureContext }))
const window = await desktop.windows.open({ bootValues: {} })
await new Promise<void>((resolve) => window.on('ready', resolve))

/**
 * Both sides run the same executable, so a difference between them doesn't come from the browser's
 * build.
 */
const bare = await chromium.launch({ executablePath: desktop.browser.path, chromiumSandbox: false })
const context = await bare.newContext()

let opened = 0
/**
 * The counter gives each page its own id and is also what the check after the first measurement
 * reads. Waiting for the load inside the page makes the timing end at the same event as in
 * openTab.
 */
async function openPage() {
  const id = `page-${++opened}`
  await pages.createTarget(id)
  await pages.loadPage(id, address)
  await pages.sendCommand(id, 'Runtime.evaluate', { expression: LOADED, awaitPromise: true })
  return id
}
async function openTab() {
  const tab = await context.newPage()
  await tab.goto(address, { waitUntil: 'load' })
  return tab
}
/**
 * The pause comes before the clock starts, so it isn't part of the result.
 */
async function timed(open: () => Promise<unknown>) {
  await wait(READING_MS)
  const began = performance.now()
  await open()
  return performance.now() - began
}
await measure({
  name: 'a page opened',
  ours: () => timed(openPage),
  floor: () => timed(openTab),
  atMost: 1.3,
})

// By now, both sides have the same number of pages.
if (opened !== PARKED) throw new Error(`${opened} pages are open`)
const ofBare = await bare.newBrowserCDPSession()
/**
 * cpuTime is what a process has used since it started, in seconds. The sum over the processes
 * means little by itself; idleWork takes the difference between two readings.
 */
const usedByBare = async () => (await ofBare.send('SystemInfo.getProcessInfo')).processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0)
const usedByOurs = async () => (await desktop.health.processes()).reduce((sum, { cpuSeconds }) => sum + cpuSeconds, 0)
/** Processor time while nothing happens, in percent of one core. */
async function idleWork(used: () => Promise<number>) {
  // The divisor turns seconds of processor time into percent of the interval: 0.04 s used in 2,000
  // ms is 0.04 / 0.02 = 2%. Work spread over several cores can exceed 100%.
  const before = await used()
  await wait(IDLE_MS)
  return ((await used()) - before) / (IDLE_MS / 100_000)
}
await measure({
  name: `work of ${PARKED} pages out of sight`,
  unit: '%',
  runs: 2,
  atMost: 2,
  ours: () => idleWork(usedByOurs),
  floor: () => idleWork(usedByBare),
})

/**
 * These are opened only now, because one more page on each side would have changed the count that
 * the idle measurement is about.
 */
const session = await pages.openSession(await openPage())
const tab = await openTab()
const direct = await context.newCDPSession(tab)
/** Clicks like the agents' program does: asks where the element is, and moves there. */
async function click(send: (method: string, params: object) => Promise<unknown>) {
  // The expression isn't returned by value, so the answer holds a handle to the element, and the
  // next command needs its objectId.
  const { result } = (await send('Runtime.evaluate', { expression: `document.querySelector('button')` })) as {
    result: { objectId: string }
  }
  // The box is asked for only so that its round trip is part of the time. The events below use the
  // fixed position that PAGE gives the button, and each waits for the one before, so press and
  // release stay in order.
  await send('DOM.getBoxModel', { objectId: result.objectId })
  for (const type of ['mouseMoved', 'mousePressed', 'mouseReleased'])
    await send('Input.dispatchMouseEvent', { type, x: 50, y: 50, button: 'left', clickCount: 1 })
}
await measure({
  name: 'a click by an agent',
  ours: () => click((method, params) => session.send(method, params)),
  floor: () => click((method, params) => direct.send(method as 'Input.dispatchMouseEvent', params as never)),
})

// Both browsers stop before the folder is removed, because the desktop's profile lies inside it
// and could still be written to.
await bare.close()
await desktop.stop()
site.close()
rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
