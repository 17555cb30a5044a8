import { execFileSync } from 'node:child_process'
import { serveSite } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import type { Page } from 'playwright-core'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { say } from './app/chat-app.ts'
import { sharedChatApp } from './app/shared-app.ts'
import { startDisplay } from './app/start-display.ts'

/** Keys as a keyboard sends them. Hidden windows don't have those of the browser, and Playwright's never reach them. */
let display: Awaited<ReturnType<typeof startDisplay>>
beforeAll(async () => {
  display = await startDisplay()
  return display.stop
})
const press = (...keys: string[]) => display.xdo('key', '--delay', '30', ...keys)

async function click(window: Page, x: number, y: number) {
  const [left, top] = await window.evaluate(() => [screenX + (outerWidth - innerWidth) / 2, screenY + outerHeight - innerHeight])
  display.xdo('mousemove', String(Math.round(left + x)), String(Math.round(top + y)), 'click', '1')
}

/** What stands in the bars of the windows on the screen. */
const windowsOnScreen = () =>
  execFileSync('wmctrl', ['-l'], { encoding: 'utf8', env: { ...process.env, DISPLAY: display.name } })
    .trim()
    .split('\n')

const reply = (window: Page) => window.getByRole('textbox', { name: 'Reply' })

test('F5 loads the page in sight anew and nothing else, and no key opens anything of the browser', async () => {
  const site = await serveSite((_, response) => void response.end('<title>De Wilg</title><input id="name">'))
  onTestFinished(() => void site.stop())
  const { provider, window } = await sharedChatApp({ display: display.name, title: 'Rooms' })
  provider.answer(`See [the hostel](${site.address}/wilg).`)
  await say(window, 'Which hostel?')
  await window.getByRole('link', { name: 'the hostel' }).click()
  await window.getByRole('tab', { name: 'De Wilg', exact: true }).waitFor()
  await window.evaluate(() => Object.assign(globalThis, { isSame: true }))
  const loads = () => site.asked.filter((path) => path === '/wilg').length
  const shown = windowsOnScreen()
  await reply(window).click()
  display.xdo('type', 'half')
  press('F12', 'ctrl+shift+i', 'ctrl+shift+p', 'shift+Escape', 'F7', 'F5')
  await expect.poll(loads).toBe(2)
  await window.getByRole('button', { name: 'Reload' }).first().waitFor()
  await click(window, 1000, 500)
  press('F12', 'ctrl+shift+i', 'ctrl+shift+p', 'shift+Escape', 'F7', 'XF86Reload')
  await expect.poll(loads).toBe(3)
  expect(windowsOnScreen()).toEqual(shown)
  expect(await window.evaluate(() => 'isSame' in globalThis)).toBe(true)
  expect(await reply(window).textContent()).toBe('half')
})
