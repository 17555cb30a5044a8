import type { BridgedBrowser } from '../services.ts'
import { createMainFrameLoadGate, hasLoaderId } from './load-gate.ts'
import { NAVIGATE_HOLD_CAP_MS } from './session.ts'

/** Loads the first page of a tab that an agent opened. Answers why the browser refuses the address, if it does. */
export async function loadInNewTab(
  browser: Pick<BridgedBrowser, 'sendCommand' | 'subscribeEvents'>,
  targetId: string,
  url: string,
): Promise<string | undefined> {
  try {
    await untilLoaded(browser, targetId, async () => hasLoaderId(await browser.sendCommand(targetId, 'Page.navigate', { url })))
    return undefined
  } catch (error) {
    return error instanceof Error ? error.message : String(error)
  }
}

/** Loads what a tab showed before its page went. What the browser refuses, the page says by itself. */
export async function loadAgain(
  browser: Pick<BridgedBrowser, 'loadPage' | 'noteRestore' | 'subscribeEvents'>,
  targetId: string,
  url: string,
): Promise<void> {
  browser.noteRestore(targetId, url)
  await untilLoaded(browser, targetId, async () => {
    const isOnItsWay = browser.loadPage(targetId, url).then(() => true)
    return isOnItsWay.catch(() => false)
  })
}

/** `go` sends the page off, and answers whether a load follows. */
async function untilLoaded(browser: Pick<BridgedBrowser, 'subscribeEvents'>, targetId: string, go: () => Promise<boolean>): Promise<void> {
  const loads = createMainFrameLoadGate()
  const load = loads.nextMainFrameLoad(NAVIGATE_HOLD_CAP_MS)
  const stop = browser.subscribeEvents(targetId, load.cancel, (method, params, frame) => {
    if (frame === undefined) loads.observe(method, params)
  })
  try {
    if (await go()) await load.promise
  } finally {
    load.cancel()
    stop()
  }
}
