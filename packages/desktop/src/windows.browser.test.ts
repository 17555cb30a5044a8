import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { STACK_WATCHED_AFTER_MS, type OwnWindow } from './chromium/app-window.ts'
import {
  createTestHome,
  heard,
  openWindow,
  startTestDesktop,
  tryWay,
  WAYS_TO_NOWHERE,
  type TestHome,
} from './testing/start-test-desktop.ts'
import type { Desktop } from './types/desktop.ts'
import type { WindowState } from './types/windows.ts'

let home: TestHome
let desktop: Desktop
beforeAll(async () => {
  home = await createTestHome()
  desktop = await startTestDesktop(home)
})
afterAll(async () => {
  await desktop.stop()
  await home.remove()
})

test('a window opens at the right position, with its values there before the first script', async () => {
  const bounds = { left: 60, top: 40, width: 700, height: 500 }
  const window = await openWindow(desktop, {
    path: '/chats?open=1#last',
    bounds,
    bootValues: { name: 'one', __proto__: { odd: 1 }, 'line\u2028': '</script>' },
  })
  expect(await window.bounds()).toEqual(bounds)
  expect(await window.run('location.pathname + location.search + location.hash')).toBe('/chats?open=1#last')
  expect(await window.run('boot')).toEqual({ name: 'one', 'line\u2028': '</script>' })
  expect(await window.run('crossOriginIsolated && matchMedia("(display-mode: unframed)").matches')).toBe(true)
})

test.each(['https://evil.example/', '//evil.example/', 'javascript:void 0'])('no window opens for %s', async (path) => {
  await expect(desktop.windows.open({ path, bootValues: {} })).rejects.toThrow('leads out of the app')
})

test('a reload uses the newest values, even late ones', async () => {
  const late = Promise.withResolvers<{ late: boolean }>()
  const opening = desktop.windows.open({ bootValues: late.promise })
  setTimeout(() => late.resolve({ late: true }), 150)
  const window = await opening
  await heard(window, 'ready')
  expect(await window.run('boot')).toEqual({ late: true })
  await window.reload()
  await heard(window, 'ready')
  expect(await window.run('boot')).toEqual({ late: true })
  await window.setBootValues({ count: 2 })
  await window.reload()
  await heard(window, 'ready')
  expect(await window.run('boot')).toEqual({ count: 2 })
  await window.close()
})

test('windows opened at once each get their own values', async () => {
  const windows = await Promise.all([1, 2, 3].map((number) => openWindow(desktop, { bootValues: { number } })))
  expect(await Promise.all(windows.map((window) => window.run('boot.number')))).toEqual([1, 2, 3])
  expect(new Set(desktop.windows.list().map(({ id }) => id)).size).toBe(3)
})

test('every state can follow every other', async () => {
  const window = await openWindow(desktop)
  const states: WindowState[] = ['maximized', 'fullscreen', 'minimized', 'maximized', 'normal', 'minimized', 'normal']
  for (const state of states) {
    await window.setState(state)
    expect(await window.state()).toBe(state)
  }
})

test('the first time that a window is maximised is reported', async () => {
  const window = await openWindow(desktop)
  const moved = heard(window, 'moved')
  await window.setState('maximized')
  expect(await moved).toMatchObject({ state: 'maximized' })
})

test('a minimised window can be captured', async () => {
  const window = await openWindow(desktop)
  await window.setState('minimized')
  const picture = await window.picture({ left: 0, top: 0, width: 20, height: 10 })
  const view = new DataView(picture.buffer, picture.byteOffset)
  expect([view.getUint32(16), view.getUint32(20)]).toEqual([20, 10])
})

test('the window that has the focus is in front', async () => {
  const one = await openWindow(desktop)
  const two = await openWindow(desktop, { focus: false })
  const states: string[] = []
  for (const name of ['focus', 'blur'] as const) one.on(name, () => states.push(name))
  await two.focus()
  await vi.waitFor(() => expect(desktop.windows.inFront()).toBe(two))
  await one.focus()
  await vi.waitFor(() => expect(desktop.windows.inFront()).toBe(one))
  expect(states).toEqual(['blur', 'focus'])
  expect(desktop.windows.list().slice(0, 2)).toEqual([one, two])
})

test('a page cannot leave the app, nor open windows of its own', async () => {
  const window = await openWindow(desktop, { path: '/here' })
  const outside: string[] = []
  onTestFinished(desktop.windows.on('outside', ({ address }) => outside.push(address)))
  await window.run(`globalThis.unsaved = 'words'`)
  const ways = [
    `location.href = 'https://one.invalid/'`,
    `void open('https://two.invalid/', '_blank')`,
    `void open('https://three.invalid/', '_blank', 'popup,width=300,height=300')`,
    `slot.innerHTML = '<a href="https://four.invalid/">x</a>'; slot.firstChild.click()`,
    `slot.innerHTML = '<a target="_blank" href="https://five.invalid/">x</a>'; slot.firstChild.click()`,
    `void open('/second', '_blank')`,
    `void open('/second', 'second')`,
    `void open('about:blank')`,
    ...['', 'six'].map((name) => `void open(URL.createObjectURL(new Blob(['six'], { type: 'text/html' })), '${name}', 'popup')`),
    // These addresses hold the run's secret, which other programs must not get.
    `void open(tesselwickDesktop.base + '/at/files/seven')`,
    `location.href = tesselwickDesktop.base + '/at/files/eight'`,
    `location.href = 'data:text/html,nine'`,
  ]
  for (const way of ways) await tryWay(window, way)
  await vi.waitFor(() => expect(outside.map((address) => address.slice(8, -9))).toEqual(['one', 'two', 'three', 'four', 'five']))
  expect(await window.run('[location.pathname, unsaved]')).toEqual(['/here', 'words'])
  expect(desktop.windows.list()).toEqual([window])
  // The browser opens a window for some of them, which is closed as soon as it is there.
  await vi.waitFor(async () => {
    const { targetInfos } = await (window as OwnWindow).session.send('Target.getTargets')
    expect(targetInfos.filter(({ type }) => type === 'page' || type === 'app')).toHaveLength(1)
  })
})

test.each(WAYS_TO_NOWHERE)('a window that %s returns to its earlier position', async (_name, way) => {
  const window = await openWindow(desktop, { path: '/here', bootValues: { still: 'here' } })
  await tryWay(window, `globalThis.isOld = true; ${way}`)
  await vi.waitFor(async () => expect(await window.run(WHERE)).toEqual(['/here', 'here', 'new']))
})

test('a window that is minimised again while it is being restored is still restored', async () => {
  const window = await openWindow(desktop, { path: '/here', bootValues: { still: 'here' } })
  const { session } = window as OwnWindow
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.url.startsWith('blob:')) session.tell('Page.navigate', { url: 'about:blank' })
  })
  await tryWay(window, `globalThis.isOld = true; location.href = URL.createObjectURL(new Blob(['x'], { type: 'text/html' }))`)
  await vi.waitFor(async () => expect(await window.run(WHERE)).toEqual(['/here', 'here', 'new']))
})
const WHERE = `[location.pathname, globalThis.boot?.still, globalThis.isOld ? 'old' : 'new']`

test('a page that hangs is reported with the code that is running, and so is its recovery', async () => {
  const window = await openWindow(desktop)
  // From then on its stack can be seen.
  await wait(STACK_WATCHED_AFTER_MS + 200)
  const [hung, answering] = [heard(window, 'hung'), heard(window, 'answering')]
  const busy = window.run(`(function countForLong() { for (const end = Date.now() + 9500; Date.now() < end; ); })()`)
  let isBusy = true
  void busy.then(() => (isBusy = false))
  await window.focus()
  expect(isBusy).toBe(true)
  expect((await hung).stack).toContain('countForLong')
  await answering
  await busy
  expect(await desktop.health.stackOf(window)).toBe('')
}, 20_000)

test('a crashed page is reported and works again after a reload', async () => {
  const window = await openWindow(desktop, { bootValues: { still: 'here' } })
  const crashed = heard(window, 'crashed')
  const renderers = (await desktop.health.processes()).filter(({ kind }) => kind === 'renderer')
  for (const { pid } of renderers) process.kill(pid, 'SIGKILL')
  expect(await crashed).toMatchObject({ reason: 'killed', exitCode: 9 })
  await window.reload()
  await heard(window, 'ready')
  expect(await window.run('boot')).toEqual({ still: 'here' })
})

test('the browser and its processes can be inspected', async () => {
  const processes = await desktop.health.processes()
  expect(processes.find(({ kind }) => kind === 'browser')).toMatchObject({ pid: desktop.browser.pid })
  const drawing = await desktop.health.processOf(await openWindow(desktop))
  expect((await desktop.health.processes()).find(({ pid }) => pid === drawing)).toMatchObject({ kind: 'renderer' })
  expect(await desktop.health.graphics()).toMatchObject({ isAccelerated: false, renderer: expect.any(String) as string })
})
