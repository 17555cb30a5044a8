import { expect, onTestFinished, test, vi } from 'vitest'
import { MAIN_REFUSALS } from './commands/refusals.ts'
import { MAIN_OVERRIDES } from './commands/send-command.ts'
import { guestBinders, type GuestBinder } from './guest-binders.ts'
import { presses } from './presses.ts'
import { guests } from './registry.ts'
import { startMemoryBrowser } from './memory-browser.fixture.ts'

async function start(limits?: { attachMs?: number; loadMs?: number }) {
  const { browser, desktop, openWindow } = startMemoryBrowser(limits)
  const window = await openWindow()
  const guestOf = (targetId: string) =>
    desktop.capabilities.guests.of(browser.entries().find((entry) => entry.targetId === targetId)?.guestContents?.id ?? '')
  const targets = (windowId = window.id) => browser.targetsOf(windowId).map(({ id, attached }) => [id, attached])
  return { browser, desktop, guestOf, openWindow, targets, window }
}

test('a page that two callers request is created once, and both get it when it can be controlled', async () => {
  const { browser, targets, window } = await start()
  const asked = [browser.createTarget('a'), browser.createTarget('a', { windowId: window.id })]
  expect(targets()).toEqual([['a', false]])
  await Promise.all(asked)
  expect(targets()).toEqual([['a', true]])
  await browser.loadPage('a', 'http://site.test/')
  expect(await browser.listTargets()).toEqual([{ id: 'a', type: 'page', title: 'http://site.test/', url: 'http://site.test/' }])
  expect(browser.lastLoadOf('a')).toEqual({ url: 'http://site.test/', httpResponseCode: 200 })
})

test('a page that moves to another window before it has loaded is there for all callers', async () => {
  const { browser, openWindow, targets, window } = await start()
  const other = await openWindow()
  const asked = [browser.createTarget('a'), browser.createTarget('a', { windowId: other.id, take: 'always' })]
  await Promise.all(asked)
  expect([targets(window.id), targets(other.id)]).toEqual([[], [['a', true]]])
})

test('a page that no window creates is given up, and a window cannot create pages that nobody wants', async () => {
  const { browser, window } = await start({ attachMs: 20 })
  await window.close()
  await expect(browser.createTarget('a')).rejects.toThrow('browser attach timed out: a')
  expect(browser.getTargetMeta('a')).toBeNull()
  await expect(browser.attachGuest(window.id, { id: 'a', generation: 1 })).rejects.toThrow('no entry')
})

test('a page whose window closed before it loaded moves to the next one in front', async () => {
  const { browser, openWindow, targets, window } = await start()
  const other = await openWindow()
  const asked = browser.createTarget('a', { windowId: window.id })
  void window.close()
  await asked
  expect(targets(other.id)).toEqual([['a', true]])
})

test('pages of an ended browser are gone, and can open in any window of the next one', async () => {
  const { browser, desktop, openWindow, targets } = await start()
  await browser.createTarget('a')
  desktop.end()
  expect(browser.getTargetMeta('a')).toBeNull()
  const [, window] = [await openWindow(), await openWindow()]
  await browser.createTarget('a', { windowId: window.id })
  expect(targets(window.id)).toEqual([['a', true]])
})

test('a page moves to another window unless it holds what the person entered, and its followers subscribe again', async () => {
  const { browser, guestOf, openWindow, targets, window } = await start()
  const other = await openWindow()
  await browser.createTarget('a', { windowId: window.id })
  await browser.loadPage('a', 'http://site.test/')
  await browser.loadPage('a', 'http://site.test/form')
  const [gone, ended] = [vi.fn<() => void>(), vi.fn<() => void>()]
  browser.subscribeEvents('a', gone, () => {})
  browser.entries()[0]!.destructionListeners.add(ended)
  const before = browser.getTargetMeta('a')!.generation

  browser.setGuestShown('a', true)
  await browser.createTarget('a', { windowId: other.id, take: 'parked' })
  expect(targets(other.id)).toEqual([])
  browser.setGuestShown('a', false)
  const holdsEntries = vi.spyOn(guestOf('a')!, 'holdsEntries').mockResolvedValue(true)
  for (const take of ['parked', 'always'] as const) await browser.createTarget('a', { windowId: other.id, take })
  expect(targets(other.id)).toEqual([])
  holdsEntries.mockRestore()
  await browser.createTarget('a', { windowId: other.id, take: 'always' })
  expect([targets(window.id), targets(other.id)]).toEqual([[], [['a', true]]])
  expect(browser.getTargetMeta('a')!.generation).toBeGreaterThan(before)
  expect([browser.getTargetUrl('a'), gone.mock.calls.length, ended.mock.calls.length]).toEqual(['http://site.test/form', 1, 0])

  expect((await guestOf('a')!.history()).entries.map(({ address }) => address)).toEqual(['http://site.test/', 'http://site.test/form'])

  // The tab's old window releases a page that it no longer owns.
  browser.closeTarget('a', window.id)
  expect(targets(other.id)).toEqual([['a', true]])
  guestOf('a')!.crash()
  expect([targets(other.id), ended.mock.calls.length]).toEqual([[], 1])
})

test('listeners are told about each page, and a failing one does not stop pages from opening', async () => {
  const { browser, guestOf } = await start()
  const heard: string[] = []
  const binders: GuestBinder[] = [
    () => {
      throw new Error('broken')
    },
    ({ entry, guest }) => {
      guest.on('navigated', ({ address }) => heard.push(address))
      entry.disposers.add(() => heard.push('gone'))
      return { restoring: (address) => heard.push(`restoring ${address}`) }
    },
  ]
  onTestFinished(guestBinders.from(binders).give())
  await browser.createTarget('a')
  browser.noteRestore('a', 'http://site.test/')
  await browser.loadPage('a', 'http://site.test/')
  const guest = guestOf('a')!
  guest.tell('input', { kind: 'press', at: 5, button: 'left' })
  guest.tell('inputPlace', { at: 5, x: 10, y: 20 })
  expect([browser.personInputAt('a'), presses.latest('a')]).toMatchObject([5, { at: 5, by: 'person', place: { x: 10, y: 20 } }])
  await guest.close()
  expect([heard, guests.get(guest.targetId)]).toEqual([['restoring http://site.test/', 'http://site.test/', 'gone'], undefined])
})

test('a failed load is remembered, but one replaced by the next is not', async () => {
  const { browser, desktop, guestOf } = await start()
  desktop.capabilities.guests.onLoad(() => ({ error: 'ERR_NAME_NOT_RESOLVED', code: -105 }))
  await browser.createTarget('a')
  await expect(browser.loadPage('a', 'http://nowhere.test/')).rejects.toThrow('ERR_NAME_NOT_RESOLVED')
  guestOf('a')!.tell('failed', { address: 'http://other.test/', code: -3, name: 'ERR_ABORTED', isMainFrame: true })
  expect(browser.lastLoadOf('a')).toEqual({ url: 'http://nowhere.test/', errorCode: -105, errorDescription: 'ERR_NAME_NOT_RESOLVED' })
})

test('an agent’s commands reach the page, except those that the app answers or refuses', async () => {
  const { browser, guestOf } = await start({ loadMs: 20 })
  MAIN_REFUSALS.set('Browser.close', 'The browser is not yours to close.')
  MAIN_OVERRIDES.set('Page.printToPDF', async ({ params, send }) => [params, await send('Page.getLayoutMetrics')])
  onTestFinished(() => {
    MAIN_REFUSALS.delete('Browser.close')
    MAIN_OVERRIDES.delete('Page.printToPDF')
  })
  await browser.createTarget('a')
  const guest = guestOf('a')!
  guest.onCommand((method, _params, { target }) => `${method} ${target ?? ''}`)
  expect(await browser.sendCommand('a', 'DOM.getDocument', {}, 'frame')).toBe('DOM.getDocument frame')
  expect(await browser.sendCommand('a', 'Page.printToPDF', { landscape: true })).toEqual([{ landscape: true }, 'Page.getLayoutMetrics '])
  await expect(browser.sendCommand('a', 'Page.printToPDF', {}, 'frame')).rejects.toThrow('works on the whole tab, not inside a frame')
  await expect(browser.sendCommand('a', 'Browser.close', {}, 'frame')).rejects.toThrow('not yours to close')
  await expect(browser.sendCommand('b', 'DOM.getDocument')).rejects.toThrow('Browser target not found: b')

  const session = await browser.openSession('a')
  await expect(session.send('Browser.close')).rejects.toThrow('not yours to close')
  expect(await session.send('Input.insertText', { text: 'x' })).toBe('Input.insertText ')
  session.end()
  expect(guest.sessions).toEqual([])
})

test('a page that does not answer a load is distinguished from one that failed', async () => {
  const { browser, desktop } = await start({ loadMs: 20 })
  await browser.createTarget('a')
  desktop.capabilities.guests.onLoad(() => new Promise(() => {}))
  await expect(browser.loadPage('a', 'http://slow.test/')).rejects.toMatchObject({
    name: 'CdpCommandTimeoutError',
    method: 'Page.navigate',
  })
})

test('a hidden page sleeps unless something is running in it, and one wake-up serves all callers', async () => {
  const { browser, guestOf } = await start()
  await browser.createTarget('a')
  const guest = guestOf('a')!
  for (const goesOn of ['isAudible', 'isInspected']) {
    guest.change({ [goesOn]: true })
    browser.sleepGuest('a')
    expect([browser.isGuestAsleep('a'), browser.isGuestBusy('a')]).toEqual([false, true])
    guest.change({ [goesOn]: false })
  }
  browser.sleepGuest('a')
  expect(browser.isGuestAsleep('a')).toBe(true)
  await Promise.all(Array.from({ length: 20 }, () => browser.sendCommand('a', 'DOM.getDocument')))
  const sent = guest.done.flatMap(({ with: command }) => (command as { method: string }).method)
  expect([sent.indexOf('Runtime.evaluate'), sent.filter((method) => method === 'Runtime.evaluate').length]).toEqual([0, 1])
})

test('a question that nobody has answered in a hidden page is refused there, also while the page sleeps', async () => {
  const { browser, guestOf } = await start()
  await browser.createTarget('a')
  for (const message of ['Go on?', 'Still there?']) {
    const asked = guestOf('a')!.ask({ kind: 'confirm', message, text: '' })
    browser.sleepGuest('a')
    expect(await asked).toMatchObject({ isAccepted: false })
  }
})

test('an agent’s viewport can be as large as its window can draw', async () => {
  const { browser, window } = await start()
  await browser.createTarget('a')
  const ask = (width: number, height: number) => browser.requestGuestSurface('a', { width, height })
  expect(ask(800, 600)).toMatchObject({ ok: false, error: expect.stringContaining('has not reported its size') })
  browser.recordRasterBudget(window.id, { width: 2560, height: 1600 })
  expect(ask(800, 600)).toEqual({ ok: true })
  expect(ask(0, 600)).toMatchObject({ error: 'Viewport width and height must be at least 1.' })
  expect(ask(3000, 2000)).toMatchObject({ error: expect.stringContaining('right now is 2560x1600') })
})
