// What many tabs cost a window. Only visible ones may be drawn.
import type { Page } from 'playwright-core'
import type { Api } from '../../src/shared/bridge.ts'
import { runApp } from '../app/run-app.ts'
import { measure } from './measure.ts'

declare const api: Api
const TABS = 60

const app = await runApp()
const full = await app.window()
await full.getByRole('tablist').waitFor()
await full.keyboard.press('Control+n')
const single = await app.window(1)
await single.getByRole('tablist').waitFor()

/** Every window shows the same screen. Its other tabs are in the background. */
async function keepTabs(page: Page, count: number) {
  await page.evaluate((wanted) => {
    const places = ['/chats', '/files?path=Documents', '/browser', '/apps']
    const tabs = Array.from({ length: wanted }, (_, index) => ({ id: `tab${index}`, pathname: places[(index + 3) % places.length] }))
    api.keptState.set('window', 'app-tabs.v2', { tabs, selectedId: 'tab0', recentlyClosed: [] })
  }, count)
  // Resolves when the strip and its selected screen are on the page and drawn.
  await page.addInitScript((wanted) => {
    const look = () => {
      const isDrawn =
        document.querySelector('[data-app-tab-strip]')?.getAttribute('data-tab-count') === String(wanted) &&
        document.querySelector('[data-app-tab-active]')?.textContent
      if (isDrawn) requestAnimationFrame(() => Object.assign(globalThis, { drawnAt: performance.now() }))
      else requestAnimationFrame(look)
    }
    requestAnimationFrame(look)
  }, count)
}
async function open(page: Page): Promise<number> {
  await page.reload()
  return (await page.waitForFunction(() => (globalThis as { drawnAt?: number }).drawnAt)).jsonValue() as Promise<number>
}
await keepTabs(full, TABS)
await keepTabs(single, 1)
await measure({ name: `a window with ${TABS} tabs opened again`, ours: () => open(full), floor: () => open(single), atMost: 1.3 })
await app.end()
