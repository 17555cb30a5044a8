/*
 * Checks in a browser how tabs and their routers behave when tabs are selected, closed, reopened,
 * sent elsewhere or moved to another window. Each test opens one scene, which puts functions on
 * the page's `window`, and drives it through `page.evaluate`. What that returns is a serialised
 * copy, so routers stay in the page and tests get only addresses or the results of comparisons.
 * State that settles later is polled.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'
import type { AppRouter } from '../../common/tabs/routers/create-router.ts'
import type { AppTabs } from '../../common/tabs/app-tabs/app-tabs.ts'
import type { TabsModel } from '../../../shared/kept-tabs.ts'
import type { WindowTabs } from '../../common/tabs/window-tabs/window-tabs.ts'
import type { followMoved } from '../../common/files/moved/follow-moved.ts'
import type { captureTabView, restoreTabView } from '../../common/tabs/places/tab-view.ts'

/**
 * What the scenes put on the page's `window`. No scene sets all of it, so a test can use only what
 * its own scene assigns.
 */
type Scene = {
  CHAT: string
  /** A router to which a test keeps a reference. */
  first?: AppRouter
  actions: AppTabs
  captureTabView: typeof captureTabView
  followMoved: typeof followMoved
  restoreTabView: typeof restoreTabView
  getGroupTabRouter: (id: string) => AppRouter | undefined
  getTabRouter: (id: string) => AppRouter
  /**
   * Ids that have a router: those of strip tabs in the scene `Strip`, those of group tabs in
   * `Groups`.
   */
  ids: () => string[]
  model: () => TabsModel
  openOthers: (list: { id: string }[]) => void
  windowTabs: WindowTabs
}
declare const window: Scene & typeof globalThis

/**
 * Reads whichever tab is first in the strip, not the one with the id `a`.
 */
const tabA = async (page: Page) => page.evaluate(() => window.model().tabs[0])

test('a tab stored at the first of three entries restarts there, with two steps forward, and stores where it goes', async () => {
  const page = await openScene(import.meta.url, 'Strip')
  const where = async () => page.evaluate(() => window.getTabRouter('a').state.location.href)
  expect(await where()).toBe('/apps')
  // The third step forward has nowhere to go: the index moves from 0 to 1 to 2 and then stays at
  // 2, so `/files` is expected twice.
  for (const href of ['/activity', '/files', '/files']) {
    await page.evaluate(() => window.getTabRouter('a').history.forward())
    await expect.poll(where).toBe(href)
  }
  expect(await tabA(page)).toMatchObject({ pathname: '/files', history: { entries: ['/apps', '/activity', '/files'], index: 2 } })
  await page.evaluate(() => window.getTabRouter('a').history.back())
  // After the step back the index is 1, so this push drops `/files` and puts `/apps/mail` at index
  // 2. Repeating the same address must not add a fourth entry.
  await page.evaluate(() => window.actions.navigate('/apps/mail'))
  await page.evaluate(() => window.actions.navigate('/apps/mail'))
  await expect.poll(where).toBe('/apps/mail')
  expect(await tabA(page)).toMatchObject({ pathname: '/apps/mail', history: { entries: ['/apps', '/activity', '/apps/mail'], index: 2 } })
})

test('a hidden tab keeps its typed text and scroll position, and one that was never selected is not drawn', async () => {
  const page = await openScene(import.meta.url, 'Strip')
  const up = page.locator('[data-app-tab-active]')
  const press = async (name: string) => page.getByRole('button', { name, exact: true }).click()
  // Only `a` is drawn at first, because `b` and `c` were restored and not yet selected.
  expect(await page.locator('[data-list]').count()).toBe(1)
  await up.getByLabel('Words').fill('half a sent')
  await up.locator('[data-list]').evaluate((list) => list.scrollTo(0, 700))
  await press('b')
  // `a` stays in the document beside `b`, while `c` still isn't drawn.
  expect(await page.locator('[data-list]').count()).toBe(2)
  // The locator is evaluated anew at each use, so it now finds the field of `b`, which is empty.
  expect(await up.getByLabel('Words').inputValue()).toBe('')
  // The keyboard and screen readers only find what is in the selected tab.
  expect(await page.getByRole('textbox', { name: 'Words' }).count()).toBe(1)
  const hidden = page.locator('[data-tab-screen]:not([data-app-tab-active])').getByLabel('Words')
  // The field is in the document, but content hidden by `content-visibility` can't take focus, so
  // this call has no effect.
  await hidden.focus()
  expect(await hidden.evaluate((field) => field === document.activeElement)).toBe(false)
  await press('a')
  expect(await up.getByLabel('Words').inputValue()).toBe('half a sent')
  expect(await up.locator('[data-list]').evaluate((list) => list.scrollTop)).toBe(700)
})

test('a closed tab’s router is removed with it, and reports nothing any more', async () => {
  const page = await openScene(import.meta.url, 'Strip')
  await page.evaluate(() => {
    const router = window.getTabRouter('a')
    // Keeps the router reachable after its tab is gone, so that the test can push to it later.
    Object.assign(window, { first: router })
    window.actions.close('a')
  })
  await expect.poll(async () => page.evaluate(() => window.ids())).toEqual(['b', 'c'])
  // Compared as text, so that a change anywhere in the model shows, not only one in the closed
  // tab.
  const before = await page.evaluate(() => JSON.stringify(window.model()))
  await page.evaluate(() => window.first?.history.push('/apps/mail'))
  expect(await page.evaluate(() => JSON.stringify(window.model()))).toBe(before)
  await page.evaluate(async () => window.actions.reopen(0))
  await expect.poll(async () => page.evaluate(() => window.ids().length)).toBe(3)
  // The tab is back in first place with the address it was closed at. The push to its old router
  // left no trace.
  expect(await tabA(page)).toMatchObject({ pathname: '/apps', history: { index: 0 } })
})

test('a chat’s screen tab follows its router, gets a new one when it is sent elsewhere, and stops reporting when it closes', async () => {
  const page = await openScene(import.meta.url, 'Groups')
  const shown = async () => page.locator('output').textContent()
  // The group is the chat that strip tab `c` shows. Routers are created only for groups in the
  // strip or a small window, so another group's tab would get none.
  const id = await page.evaluate(() => window.windowTabs.openScreen('/files?file=/a', { group: window.CHAT, select: true })!)
  await expect.poll(async () => page.evaluate(() => window.ids())).toEqual([id])
  await page.evaluate((tab) => window.windowTabs.visitHref(tab, '/files?file=/b'), id)
  await expect.poll(shown).toBe('/files?file=/b')
  expect(await page.evaluate((tab) => window.windowTabs.stepTab(tab, -1), id)).toBe('/files?file=/a')
  // The first step went from `/b` to `/a`, the beginning of the history. Another step back returns
  // undefined and leaves the address as it is.
  expect(await page.evaluate((tab) => window.windowTabs.stepTab(tab, -1), id)).toBeUndefined()
  await expect.poll(shown).toBe('/files?file=/a')

  await page.evaluate((tab) => {
    const first = window.getGroupTabRouter(tab)
    Object.assign(window, { first })
    // Changes the address in the state without going through the router, and drops the history.
    // The router then no longer matches its tab and has to be replaced.
    window.windowTabs.apply((state) => ({
      ...state,
      tabs: state.tabs.map((one) => ({ ...one, kind: 'screen', href: '/files?file=/c', history: undefined })),
    }))
  }, id)
  // Compared inside the page, because a router's identity would be lost on the way out.
  const isNew = async () => page.evaluate((tab) => window.getGroupTabRouter(tab) !== window.first, id)
  await expect.poll(isNew).toBe(true)
  // The replaced router still works by itself, but its moves must not reach the tab.
  await page.evaluate(() => window.first?.history.push('/files?file=/late'))
  expect(await shown()).toBe('/files?file=/c')

  await page.evaluate((tab) => {
    Object.assign(window, { first: window.getGroupTabRouter(tab) })
    window.windowTabs.close(tab)
  }, id)
  await expect.poll(async () => page.evaluate(() => window.ids())).toEqual([])
  await page.evaluate(() => window.first?.history.push('/files?file=/late'))
  // With no tabs left the output is an empty text. A late report that brought the tab back would
  // show here.
  expect(await shown()).toBe('')
})

test('a tab that isn’t drawn leads to its file’s new place once it is selected', async () => {
  const page = await openScene(import.meta.url, 'Groups')
  const id = await page.evaluate(() => window.windowTabs.openScreen('/files?file=/a', { group: window.CHAT })!)
  const screen = async () => page.evaluate((tab) => window.getGroupTabRouter(tab)?.state.location.href, id)
  // The router's address has the slash of the file's path encoded, so `/a` is expected as `%2Fa`.
  await expect.poll(screen).toBe('/files?file=%2Fa')
  await page.evaluate(() => window.followMoved({ from: '/a', to: '/b' }))
  await expect.poll(screen).toBe('/files?file=%2Fb')
})

test('returning from another window of the app reloads data, but returning from another program does not', async () => {
  const page = await openScene(import.meta.url, 'Switching')
  const focus = async () => page.evaluate(() => void dispatchEvent(new Event('focus')))
  const reads = page.locator('output')
  await expect.poll(async () => reads.textContent()).toBe('1')
  await focus()
  // That nothing is reloaded can't be polled for, so a reload gets some time to show up.
  await page.waitForTimeout(100)
  expect(await reads.textContent()).toBe('1')
  await page.evaluate(() => window.openOthers([{ id: 'two' }]))
  await expect
    .poll(async () => {
      // Sent again at each attempt, because the list of other windows arrives asynchronously and a
      // single event could come before it.
      await focus()
      return Number(await reads.textContent())
    })
    .toBeGreaterThan(1)
  await page.evaluate(() => window.openOthers([]))
})

test('a tab moved to another window keeps its scroll position and focus, as soon as its content is there', async () => {
  const page = await openScene(import.meta.url, 'Views')
  await page.locator('#from > div').evaluate((list) => list.scrollTo(0, 900))
  // Without `preventScroll`, focusing the field at the top would scroll the list back from 900.
  await page.locator('#from input').evaluate((input) => input.focus({ preventScroll: true }))
  await page.evaluate(() => {
    const view = window.captureTabView(document.querySelector('#from')!)!
    // A view has to survive serialisation to reach another window, so it is restored from a JSON
    // copy.
    const crossed = JSON.parse(JSON.stringify(view)) as typeof view
    window.restoreTabView(document.querySelector('#to')!, crossed, () => (document.title = 'done'))
  })
  // Focus is already in the second section, but its single row is too short to scroll to 900. The
  // title is therefore still the old one: `onDone` hasn't been called.
  expect(await page.evaluate(() => [document.title, document.activeElement?.closest('section')?.id])).toEqual(['Scene', 'to'])
  // Makes the list tall enough, so that a later attempt can reach 900 and finish.
  await page.locator('#to > div').evaluate((list) => list.append(Object.assign(document.createElement('p'), { style: 'height: 3000px' })))
  await expect.poll(async () => page.title()).toBe('done')
  expect(await page.locator('#to > div').evaluate((list) => list.scrollTop)).toBe(900)
})

test('a list that the person has started to read is not scrolled to its earlier position', async () => {
  const page = await openScene(import.meta.url, 'Views')
  await page.locator('#from > div').evaluate(async (list) => {
    // The scroll event fires after `scrollTo` has returned, so the listener is added first and the
    // event awaited before the view is captured.
    const isScrolled = new Promise((resolve) => list.addEventListener('scroll', resolve, { once: true }))
    list.scrollTo(0, 900)
    await isScrolled
  })
  await page.evaluate(() => {
    const view = window.captureTabView(document.querySelector('#from')!)!
    // The list is still too short here, so the restoring stays pending while the next lines run.
    // They are in the same task, so no later attempt can come between them.
    window.restoreTabView(document.querySelector('#to')!, view, () => (document.title = 'done'))
    const list = document.querySelector<HTMLElement>('#to > div')!
    // Marks the list as scrolled by the person. Its position of 40 must then win over the kept
    // 900, although 900 is now within reach.
    list.dataset.scrollMode = 'keep'
    list.append(Object.assign(document.createElement('p'), { style: 'height: 3000px' }))
    list.scrollTo(0, 40)
  })
  await expect.poll(async () => page.title()).toBe('done')
  expect(await page.locator('#to > div').evaluate((list) => list.scrollTop)).toBe(40)
})
