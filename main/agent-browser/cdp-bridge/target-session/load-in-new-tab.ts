import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { BridgedBrowser } from '../services.ts'
import { createMainFrameLoadGate, announcedLoaderId } from './load-gate.ts'
import { NAVIGATE_HOLD_CAP_MS } from './session.ts'

/** Loads the first page of a tab that an agent opened. Returns the browser's reason if it refuses the address. */
export async function loadInNewTab(
  browser: Pick<BridgedBrowser, 'sendCommand' | 'subscribeEvents'>,
  targetId: string,
  url: string,
): Promise<string | undefined> {
  try {
    await untilLoaded(browser, targetId, async () => {
      const loader = announcedLoaderId(await browser.sendCommand(targetId, 'Page.navigate', { url }))
      return loader !== undefined && { loader }
    })
    return undefined
  } catch (error) {
    return messageOf(error)
  }
}

/** Reloads what a tab showed before its page went. If the browser refuses, the page itself shows why. */
export async function loadAgain(
  browser: Pick<BridgedBrowser, 'loadPage' | 'noteRestore' | 'sendCommand' | 'subscribeEvents'>,
  targetId: string,
  url: string,
): Promise<void> {
  browser.noteRestore(targetId, url)
  await untilLoaded(browser, targetId, async () => {
    const isOnItsWay = browser.loadPage(targetId, url).then(() => ({}))
    return isOnItsWay.catch(() => false)
  })
}

/** Waits for the load that `go` starts. `go` returns which load that is, if any. */
async function untilLoaded(
  browser: Pick<BridgedBrowser, 'sendCommand' | 'subscribeEvents'>,
  targetId: string,
  go: () => Promise<{ loader?: string } | false>,
): Promise<void> {
  const loads = createMainFrameLoadGate()
  const load = loads.nextMainFrameLoad(NAVIGATE_HOLD_CAP_MS)
  const stop = browser.subscribeEvents(targetId, load.cancel, (method, params, frame) => {
    if (frame === undefined) loads.observe(method, params)
    // The agent's program dismisses alerts, but connects only once the page is there.
    if (method === 'Page.javascriptDialogOpening' && (params as { type?: string }).type === 'alert')
      browser.sendCommand(targetId, 'Page.handleJavaScriptDialog', { accept: true }).catch(() => {}) // The person has already closed it.
  })
  try {
    const next = await go()
    if (next) await load.ended(next.loader)
  } finally {
    load.cancel()
    stop()
  }
}
