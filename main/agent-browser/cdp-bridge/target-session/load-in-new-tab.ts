import type { BridgedBrowser } from '../services.ts'
import { createMainFrameLoadGate, hasLoaderId } from './load-gate.ts'
import { NAVIGATE_HOLD_CAP_MS } from './session.ts'

/** Loads the first page of a tab that an agent opened. Answers why the browser refuses the address, if it does. */
export async function loadInNewTab(
  browser: Pick<BridgedBrowser, 'sendCommand' | 'subscribeEvents'>,
  targetId: string,
  url: string,
): Promise<string | undefined> {
  const loads = createMainFrameLoadGate()
  const load = loads.nextMainFrameLoad(NAVIGATE_HOLD_CAP_MS)
  const stop = browser.subscribeEvents(targetId, load.cancel, (method, params, frame) => {
    if (frame === undefined) loads.observe(method, params)
  })
  try {
    if (hasLoaderId(await browser.sendCommand(targetId, 'Page.navigate', { url }))) await load.promise
    return undefined
  } catch (error) {
    return error instanceof Error ? error.message : String(error)
  } finally {
    load.cancel()
    stop()
  }
}
