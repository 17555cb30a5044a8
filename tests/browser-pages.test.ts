import path from 'node:path'
import { RPCHandler } from '@orpc/server/websocket'
import { serveSite, startTestDesktop, createTestHome, openWindow } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { pacedPort } from '../main/app/rpc/paced-port.ts'
import type { ProcedureContext } from '../main/base/procedures.ts'
import { createGuestProcedures } from '../main/guests/procedures.ts'
import { createBrowserViewManager } from '../main/guests/view-manager.ts'

const LIB = path.resolve(import.meta.dirname, '../src/client/common/pages')
/** The window's part, like in the app's own page. */
const POOL = `
  import { initBrowserPool } from '${LIB}/init-browser-pool.ts'
  import * as pool from '${LIB}/pool.ts'
  import { goGuest } from '${LIB}/use-guest.ts'
  Object.assign(window, pool, { goGuest })
  initBrowserPool()
`

async function openPool(html: string) {
  const home = await createTestHome(POOL)
  onTestFinished(() => home.remove())
  const desktop = await startTestDesktop(home)
  onTestFinished(() => desktop.stop())
  const site = await serveSite((_request, response) => response.end(html))
  onTestFinished(() => void site.stop())
  const browser = createBrowserViewManager({ desktop: () => desktop, partition: () => 'persist:test', logger: silentLogger })
  const handler = new RPCHandler<ProcedureContext>({ browser: createGuestProcedures(browser) })
  desktop.bridge.onPort((window, port) => handler.upgrade(pacedPort(port), { context: { webContentsId: window.id } as ProcedureContext }))
  return { browser, desktop, site, window: await openWindow(desktop) }
}

test('a page keeps running while its window shows it, hides it, covers it and resizes it', async () => {
  const { browser, desktop, site, window } = await openPool('<title>Site</title><input id="field" autofocus><p style="height: 3000px">')
  const inPage = async (expression: string) => {
    const answer = await browser.sendCommand('a', 'Runtime.evaluate', { expression, returnByValue: true })
    return (answer as { result: { value: unknown } }).result.value
  }
  const size = () => inPage('[innerWidth, innerHeight, window.x]')

  // In the background, like an agent's new page.
  await browser.createTarget('a')
  await browser.loadPage('a', `${site.address}/one`)
  await inPage('window.x = 1')
  await vi.waitFor(async () => expect(await window.run(`getGuest('a').title()`)).toBe('Site'))
  expect(await window.run('document.elementFromPoint(5, 5).id')).toBe('own')

  await window.run(`
    pane = {}, look = {}
    claimGuest('a', pane, { layer: 0, since: 1, bounds: { x: 0, y: 100, width: 500, height: 300 } })
  `)
  await vi.waitFor(async () => expect(await size()).toEqual([500, 300, 1]))
  await vi.waitFor(() => expect(browser.entries()[0]?.shown).toBe(true))
  await window.run(`claimGuest('a', look, { layer: 1, since: 2, bounds: { x: 50, y: 50, width: 400, height: 200 } })`)
  await vi.waitFor(async () => expect(await size()).toEqual([400, 200, 1]))
  await window.run(`releaseGuest('a', look)`)
  await vi.waitFor(async () => expect(await size()).toEqual([500, 300, 1]))
  // The focus stays where the person is typing, unless they asked for the page.
  const keyboard = () => window.run('document.activeElement.id || document.activeElement.localName')
  await window.run(`own.focus(); takeKeyboardOnArrival('a')`)
  expect(await keyboard()).toBe('own')
  await window.run(`claimGuest('a', pane, { layer: 0, since: 1, bounds: { x: 0, y: 100, width: 500, height: 300 } })`)
  await vi.waitFor(async () => expect(await keyboard()).toBe('controlledframe'))
  await window.run(`releaseGuest('a', pane)`)
  // A hidden page doesn't get the focus back either, for example when a menu above it closes.
  await window.run(`document.querySelector('[data-guest]').focus()`)
  expect(await keyboard()).toBe('body')
  await vi.waitFor(() => expect(browser.entries()[0]?.shown).toBe(false))

  // Larger than the window, and drawn completely.
  expect(browser.requestGuestSurface('a', { width: 1500, height: 900 })).toEqual({ ok: true })
  await vi.waitFor(async () => expect(await size()).toEqual([1500, 900, 1]))
  const picture = Buffer.from((await browser.entries()[0]?.guestContents?.picture()) ?? [])
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([1500, 900])
  browser.sleepGuest('a')
  await vi.waitFor(async () =>
    expect(await window.run(`document.querySelector('[data-guest]').checkVisibility({ visibilityProperty: true })`)).toBe(false),
  )
  expect([await size(), browser.isGuestAsleep('a')]).toEqual([[1500, 900, 1], false])

  // The page's own history, as the window uses it.
  await window.run(`getGuest('a').load('${site.address}/two')`)
  await vi.waitFor(async () => expect(await window.run(`goGuest('a', 'back')`)).toBe(true))
  await vi.waitFor(() => expect(browser.getTargetUrl('a')).toBe(`${site.address}/one`))

  // Another window takes the page with its state, so this one no longer has it. Until a page has loaded, the browser itself restores its
  // scroll position.
  await vi.waitFor(() => expect(browser.entries()[0]?.guestContents?.state().stage).toBe('idle'))
  await browser.sendCommand('a', 'Input.dispatchMouseEvent', { type: 'mouseWheel', x: 50, y: 50, deltaX: 0, deltaY: 1200 })
  await vi.waitFor(async () => expect(await inPage('scrollY')).toBe(1200))
  const other = await openWindow(desktop)
  await browser.createTarget('a', { windowId: other.id, take: 'always' })
  const drawn = () =>
    Promise.all([window, other].map((one) => one.run(`document.querySelectorAll('[data-guest]:not([data-spare] > *)').length`)))
  await vi.waitFor(async () => expect(await drawn()).toEqual([0, 1]))
  await vi.waitFor(async () =>
    expect([browser.getTargetUrl('a'), await inPage('document.title + scrollY')]).toEqual([`${site.address}/one`, 'Site1200']),
  )
  await vi.waitFor(async () => expect(await other.run(`goGuest('a', 'forward')`)).toBe(true))
  await vi.waitFor(() => expect(browser.getTargetUrl('a')).toBe(`${site.address}/two`))
  browser.closeTarget('a', window.id)
  expect(await drawn()).toEqual([0, 1])
  browser.closeTarget('a', other.id)
  await vi.waitFor(async () => expect(await drawn()).toEqual([0, 0]))

  // A window that is reloaded loses its pages and gets them back.
  await browser.createTarget('b', { windowId: window.id })
  await window.reload()
  await vi.waitFor(() => expect(browser.getTargetMeta('b')).toBeNull())
  await browser.createTarget('b', { windowId: window.id })
  expect(await drawn()).toEqual([1, 0])

  // With a page open, the window prepares an empty one for the next. Nobody is told about it before it is used.
  await browser.loadPage('b', `${site.address}/one`)
  const spare = () => window.run(`document.querySelector('[data-spare=ready] > *')?.dataset.guest`)
  await vi.waitFor(async () => expect(await spare()).toBeTruthy())
  const ready = await spare()
  expect((await browser.listTargets()).map(({ id }) => id)).toEqual(['b'])
  await browser.createTarget('c', { windowId: window.id })
  expect(browser.entries()[1]?.guestContents?.id).toBe(ready)
  await browser.loadPage('c', `${site.address}/two`)
  await vi.waitFor(async () => expect(await window.run(`getGuest('c').title()`)).toBe('Site'))
  expect(await browser.entries()[1]?.guestContents?.history()).toMatchObject({ index: 0, entries: [{ address: `${site.address}/two` }] })
})

test('a window with many pages out of sight draws smoothly', async () => {
  const { browser, site, window } = await openPool('<p>A line</p>'.repeat(300))
  const ids = Array.from({ length: 10 }, (_, index) => `page-${index}`)
  await Promise.all(ids.map((id) => browser.createTarget(id).then(() => browser.loadPage(id, site.address))))
  const pictures = () =>
    window.run(`new Promise((resolve) => {
      let count = 0
      const draw = () => { document.body.style.background = ++count % 2 ? 'white' : 'snow'; requestAnimationFrame(draw) }
      draw()
      setTimeout(() => resolve(count), 2000)
    })`)
  const awake = await pictures()
  for (const id of ids) browser.sleepGuest(id)
  expect(Number(awake) / Number(await pictures())).toBeGreaterThan(0.2)
})
