/*
 * Runs the app in real windows on an X display and checks what people do with tabs, windows,
 * dragged files, the clipboard and the window's frame. Input takes two ways: Playwright's mouse
 * and keyboard act inside one page and use its coordinates, while `pointer` acts on the whole
 * screen, so tests that use it first add the window's place on the screen. Most steps end with a
 * poll of the tab names or of a folder, because the app reacts some time after the input. The
 * tests share one display, which has to be running before `sharedApp` is called with its name.
 */
import { execFile, execFileSync } from 'node:child_process'
import { globSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import type { App } from './app/run-app.ts'
import { say } from './app/chat-app.ts'
import { newDesk, sharedApp, sharedChatApp } from './app/shared-app.ts'
import { placeWindow, startDisplay } from './app/start-display.ts'

/** All of these tests need a real screen with a window manager, pointer and clipboard. */
let display = ''
// Vitest calls the function that is returned here after the last test, so the display stops with
// the file. The name has to be set here and not at the top, because it is only known once the
// display has started.
beforeAll(async () => {
  const shown = await startDisplay()
  display = shown.name
  return shown.stop
})
/**
 * Several xdotool commands can go into one call, such as `'mousemove', x, y, 'sleep', 0.1,
 * 'mousedown', 1`. They then run in order in one process, without the time a new process takes
 * between them. `execFile` only takes strings, hence the conversion.
 */
const pointer = async (...does: (string | number)[]) =>
  promisify(execFile)('xdotool', does.map(String), { env: { ...process.env, DISPLAY: display } })
// A test that failed may have left the button held.
beforeEach(() => pointer('mouseup', 1))

/**
 * The tabs are in the order of the strip, so an index in `hold` is a position from the left,
 * starting at 0.
 */
const tabs = (window: Page) => window.getByRole('tablist', { name: 'Tabs' }).getByRole('tab')
const names = async (window: Page) => tabs(window).evaluateAll((all) => all.map((tab) => tab.getAttribute('aria-label')))
/**
 * The raw text of each saved window file. Comparing text and not parsed values also notices a file
 * that was written again with another order or format.
 */
const keptStrips = ({ home }: App) => globSync(path.join(home, '**/windows/*.json')).map((file) => readFileSync(file, 'utf8'))

/**
 * Presses the button on a tab and drags it through the points, but does not let go: the caller has
 * to call `mouse.up()`. The points are in the page's coordinates and may be outside of it, also
 * negative. Each stretch is made of five moves, so the page sees a drag and not a jump.
 */
async function hold(window: Page, tab: number, ...to: [x: number, y: number][]) {
  const box = (await tabs(window).nth(tab).boundingBox())!
  await window.mouse.move(box.x + 20, box.y + 14)
  await window.mouse.down()
  for (const [x, y] of to) await window.mouse.move(x, y, { steps: 5 })
}

/** Places windows next to each other, so that neither covers the other's tab strip. */
const placeBeside = (page: Page, left: number) => placeWindow(page, { left, top: 40, width: 780, height: 600 })

/** Replaces the chats, with which the window starts, with a new tab. */
async function startOnNewTab(window: Page) {
  // The new tab opens before Chats is closed, so the window has a tab at every step. Control+w
  // closes whichever tab is selected, so Chats has to be selected first, and the wait makes sure
  // that it is.
  await expect.poll(() => names(window)).toEqual(['Chats'])
  await window.keyboard.press('Control+t')
  await expect.poll(() => names(window)).toEqual(['Chats', 'New tab'])
  await window.keyboard.press('Control+1')
  await window.getByRole('tab', { name: 'Chats', selected: true }).waitFor()
  await window.keyboard.press('Control+w')
  await expect.poll(() => names(window)).toEqual(['New tab'])
}

/**
 * Leaves two tabs, of which the second went from New tab to Chats. That tab therefore has a page
 * to go back to, which shows whether its history survives a move to another window.
 */
async function appWithTabs() {
  const { app, window } = await sharedApp({ display })
  await startOnNewTab(window)
  await window.keyboard.press('Control+t')
  await expect.poll(() => names(window)).toEqual(['New tab', 'New tab'])
  await window.getByRole('button', { name: 'Chat', exact: true }).click()
  await expect.poll(() => names(window)).toEqual(['New tab', 'Chats'])
  return { app, window }
}

test('a tab dragged outside gets its own window with its history, and can join the first one again', async () => {
  const { app, window } = await appWithTabs()
  await hold(window, 1, [300, 80], [500, 300])
  await window.mouse.up()
  const other = await app.window(1)
  await expect.poll(() => names(other)).toEqual(['Chats'])
  await expect.poll(() => names(window)).toEqual(['New tab'])
  // Back and forward again, so that the tab is called Chats once more for the steps below.
  await other.keyboard.press('Alt+ArrowLeft')
  await expect.poll(() => names(other)).toEqual(['New tab'])
  await other.keyboard.press('Alt+ArrowRight')

  // Into the first window's strip, between its tabs.
  await other.keyboard.press('Control+t')
  await expect.poll(() => names(other)).toEqual(['Chats', 'New tab'])
  // The first window needs a second tab, or there would be no place between two tabs to drop on.
  await window.keyboard.press('Control+t')
  await placeBeside(window, 0)
  await placeBeside(other, 800)
  // The points count from the left of the second window, which is at 800 on the screen. So 215 -
  // 800 = -585 is 215 in the first window, whose left is at 0. Both windows have the same top, so
  // 20 is the height of the strip in either. The first point leads out of the tab's own strip.
  await hold(other, 0, [200, 120], [215 - 800, 20])
  // Polled while the button is still down: the other strip already shows the tab during the drag.
  // Letting go must then leave the same order.
  await expect.poll(() => names(window)).toEqual(['New tab', 'Chats', 'New tab'])
  await other.mouse.up()
  await expect.poll(() => names(other)).toEqual(['New tab'])
  expect(await names(window)).toEqual(['New tab', 'Chats', 'New tab'])
})

test('dropping a tab on its own row changes nothing on disk', async () => {
  const { app, window } = await appWithTabs()
  // Waits until the saved strip has both tabs, with `inbox-open` somewhere after them. `[^]*` also
  // matches line breaks, which `.*` would not.
  await expect.poll(() => keptStrips(app).join()).toMatch(/"\/new-tab",\s*"\/chats"[^]*inbox-open/)
  let before: string[] = []
  // A busy computer may still be saving the app's initial state.
  const hasSettled = async () => {
    // Every try reads the files afresh, so after the poll `before` is the state that stayed the
    // same for 1.5 seconds. The last line compares with exactly this state.
    before = keptStrips(app)
    await window.waitForTimeout(1500)
    return before.join() === keptStrips(app).join()
  }
  await expect.poll(hasSettled).toBe(true)
  // The tab leaves its row, goes as far as in the test above, and comes back to the row before it
  // is dropped.
  await hold(window, 1, [300, 80], [500, 300], [220, 20])
  await window.mouse.up()
  // There is no event to wait for when nothing should happen, so a late save gets the same 1.5
  // seconds as above to show itself.
  await window.waitForTimeout(1500)
  expect(keptStrips(app)).toEqual(before)
})

test('a right-click next to the tabs can merge the tabs of all windows', async () => {
  const { app, window } = await sharedApp({ display })
  await startOnNewTab(window)
  await window.keyboard.press('Control+n')
  const other = await app.window(1)
  await expect.poll(() => names(other)).toEqual(['Chats'])
  // The click goes 60 pixels to the right of the left edge of the New tab button, into the empty
  // part of the bar. The button's place is relative to the page, so the window's place on the
  // screen is added.
  const plus = (await other.getByRole('button', { name: 'New tab' }).boundingBox())!
  const [x, y] = await other.evaluate(() => [screenX, screenY])
  // A real click, because the area that moves a window never reports clicks to its page.
  await pointer('mousemove', x! + plus.x + 60, y! + 20, 'click', 3)
  await other.getByRole('menuitem', { name: 'Bring all tabs to this window' }).click()
  // The window in which the menu was opened stays and the other one closes. The merged tabs come
  // after its own.
  await expect.poll(() => window.isClosed()).toBe(true)
  await expect.poll(() => names(other)).toEqual(['Chats', 'New tab'])
})

test('a window with one tab moves with it, and closes when it is dropped on another strip', async () => {
  const { app, window } = await sharedApp({ display })
  await startOnNewTab(window)
  await window.keyboard.press('Control+n')
  const other = await app.window(1)
  await other.getByRole('navigation', { name: 'Places' }).waitFor()
  const placeOf = async (page: Page) => page.evaluate(() => [screenX, screenY] as const)
  const before = await placeOf(other)
  const box = (await tabs(other).first().boundingBox())!
  // A point on the tab in screen coordinates, with the same distance from its corner as in `hold`.
  const [x, y] = [before[0] + box.x + 20, before[1] + box.y + 14]
  // The display shows a new window a moment after its page has loaded, and only then does the browser know which parts of its bar can be
  // clicked.
  const isUnderPointer = async () => {
    // Moves by one pixel and back, so that every try causes a real movement. A pointer that is
    // already in place would cause none, and the page would not update what it hovers over.
    await pointer('mousemove', x + 1, y, 'mousemove', x, y)
    return tabs(other)
      .first()
      .evaluate((tab) => tab.matches(':hover'))
  }
  await expect.poll(isUnderPointer).toBe(true)
  await pointer('mousedown', 1)
  // Twelve steps of 5 to the right and 20 down end at 60 and 240 from the start. `movedTo(240)`
  // goes on from the same point.
  for (let step = 1; step <= 12; step++) await pointer('mousemove', Math.round(x + step * 5), Math.round(y + step * 20))
  // The tab stays under the pointer, however late the window learns that it was moved. On a busy computer, it only knows with the next move.
  const movedTo = async (down: number) => {
    await pointer('mousemove', x + 61, y + down, 'mousemove', x + 60, y + down)
    return (await placeOf(other))[1]
  }
  // With a precision of -1, `toBeCloseTo` accepts a difference of less than 5 pixels. The window
  // must have gone down as far as the pointer did.
  await expect.poll(() => movedTo(240)).toBeCloseTo(before[1] + 240, -1)
  // The drag continues from there, although the pointer is above the window's row again.
  await expect.poll(() => movedTo(270)).toBeCloseTo(before[1] + 270, -1)
  const target = await placeOf(window)
  // Two moves, one pixel apart, so that there is still a movement over the strip after the pointer
  // has arrived there.
  await pointer('mousemove', target[0] + 400, target[1] + 18)
  await pointer('mousemove', target[0] + 401, target[1] + 18)
  // The tab is in the other strip before the button is released, and the release must not change
  // the order.
  await expect.poll(() => names(window)).toEqual(['New tab', 'Chats'])
  await pointer('mouseup', 1)
  await expect.poll(() => other.isClosed()).toBe(true)
  expect(await names(window)).toEqual(['New tab', 'Chats'])
})

test('files that are dropped on a folder as it opens by itself get there', async () => {
  const { app, window } = await sharedApp({ display })
  const { folder, name: desk } = newDesk(app)
  mkdirSync(path.join(folder, 'Beach'))
  writeFileSync(path.join(folder, 'sea.txt'), 'Blue')
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  const row = (name: string) => window.locator(`[data-file-system-item$="${name}"]`)
  await row(`${desk}/`).dblclick()
  // The corner of the page on the screen. The difference in width is split between the left and
  // right sides, while the difference in height is taken to be all above the page. With an outer
  // width of 810 and an inner width of 800, the page starts 5 pixels to the right of `screenX`.
  const [left, top] = await window.evaluate(() => [screenX + (outerWidth - innerWidth) / 2, screenY + outerHeight - innerHeight])
  // Aims at the name and not at the middle of the row, which can be far from any text. The slash
  // is part of a folder's path but not of the name on the screen.
  const placeOf = async (name: string) => {
    const { height, x, y } = (await row(name).getByText(name.replace('/', '')).boundingBox())!
    return [left + x + 20, top + y + height / 2].map(Math.round)
  }
  const [[x, y], [toX, toY]] = [await placeOf('sea.txt'), await placeOf('Beach/')]
  await pointer('mousemove', x, y, 'sleep', 0.1, 'mousedown', 1)
  // Ten equal steps with short pauses, so that the drag starts at the file and arrives over the
  // folder gradually.
  for (let step = 1; step <= 10; step++)
    await pointer('mousemove', Math.round(x + ((toX - x) * step) / 10), Math.round(y + ((toY - y) * step) / 10), 'sleep', 0.03)
  // The row of sea.txt disappears when the listing changes to that of Beach. This is the sign that
  // the folder has opened under the held files.
  await row('sea.txt').waitFor({ state: 'detached' })
  // No hand is faster once it sees the folder open.
  await pointer('sleep', 0.3, 'mouseup', 1)
  await expect.poll(() => readdirSync(path.join(folder, 'Beach'))).toEqual(['sea.txt'])
})

/** The colours on the screen across a window's left edge, inside its outline. */
async function leftEdge(window: Page): Promise<string[]> {
  const [x, y] = await window.evaluate(() => [screenX + 1, screenY + 500])
  const looking = ['-f', 'x11grab', '-video_size', '10x1', '-i', `${display}+${x},${y}`, '-frames:v', '1']
  const pixels = execFileSync('ffmpeg', ['-loglevel', 'error', ...looking, '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'])
  // Ten pixels of three bytes are 60 hex digits, which are cut into ten colours of six digits. The
  // set keeps each colour once, so a length of 1 means that the whole stretch has the same colour.
  return Array.from(new Set(pixels.toString('hex').match(/.{6}/g)))
}

test('a window on an X display has one frame in its own colour, and none while it is maximised', async () => {
  const { window } = await sharedApp({ display })
  // The window manager is asked from outside the app, by the window's title. Both directions have
  // to change together for the window to count as maximised.
  const maximise = (what: 'add' | 'remove') =>
    execFileSync('wmctrl', ['-r', 'Tesselwick', '-b', `${what},maximized_vert,maximized_horz`], {
      env: { ...process.env, DISPLAY: display },
    })
  /** Who draws the frame, the browser or the window, and whether the browser knows the window's colour. */
  const frame = () =>
    window.evaluate(() => ({
      browser: outerWidth > innerWidth,
      window: document.querySelector('[data-testid=window-border]') !== null,
      isMatched:
        document.querySelector<HTMLMetaElement>('meta[name=theme-color]')?.content ===
        getComputedStyle(document.documentElement).getPropertyValue('--shell'),
    }))
  const shown = { browser: true, window: false, isMatched: true }
  await window.getByRole('navigation').waitFor()
  await expect.poll(frame).toEqual(shown)
  maximise('add')
  await expect.poll(frame).toEqual({ ...shown, browser: false })
  maximise('remove')
  await expect.poll(frame).toEqual(shown)

  // Check the visible colours from the frame into the page, including after a reload.
  await window.reload()
  await window.getByRole('navigation').waitFor()
  // Ten pixels from just inside the window reach across the frame into the page, so a single
  // colour means that no line is visible between them.
  await expect.poll(() => leftEdge(window)).toHaveLength(1)
})

/**
 * The whole path has to match here, and folders end with a slash: `Desk/Tour/` is the folder,
 * while `Desk/c.txt` is a file.
 */
const row = (window: Page, name: string) => window.locator(`[data-file-system-item="${name}"]`)
const openFiles = (window: Page) =>
  window.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Files' }).click()

test('files copied in the system’s file manager can be pasted by keyboard and menu, and files cut in one window are moved by another', async () => {
  const { app, window } = await sharedApp({ display })
  const at = (...names: string[]) => path.join(app.home, 'Desk', ...names)
  const ls = (...names: string[]) => readdirSync(at(...names)).toSorted()
  mkdirSync(at('Tour', 'Photos'), { recursive: true })
  mkdirSync(at('Letters'))
  for (const name of ['a.txt', 'b.txt', 'c.txt']) writeFileSync(at(name), name)
  // Puts files on the clipboard as a list of addresses, each ended by a carriage return and a line
  // feed. xclip stays in the background to serve the clipboard, so its output is ignored: with an
  // open pipe, `execFileSync` would go on waiting for it. Each call replaces what was copied
  // before.
  const copy = (...names: string[]) =>
    execFileSync('xclip', ['-selection', 'clipboard', '-t', 'text/uri-list'], {
      env: { ...process.env, DISPLAY: display },
      input: names.map((name) => `file://${at(name)}\r\n`).join(''),
      stdio: ['pipe', 'ignore', 'ignore'],
    })

  await openFiles(window)
  await row(window, 'Desk/').dblclick()
  await row(window, 'Desk/Tour/').dblclick()
  await row(window, 'Desk/Tour/Photos/').waitFor()
  // A file and a folder together, pasted into the folder that is open. The next paste goes into
  // the folder that was right-clicked instead.
  copy('a.txt', 'Letters')
  await window.keyboard.press('Control+v')
  await expect.poll(() => ls('Tour')).toEqual(['Letters', 'Photos', 'a.txt'])
  copy('b.txt')
  await row(window, 'Desk/Tour/Photos/').click({ button: 'right' })
  await window.getByRole('menuitem', { name: 'Paste' }).click()
  await expect.poll(() => ls('Tour', 'Photos')).toEqual(['b.txt'])
  expect(ls()).toEqual(['Letters', 'Tour', 'a.txt', 'b.txt', 'c.txt'])

  await window.keyboard.press('Control+n')
  const other = await app.window(1)
  await openFiles(other)
  await row(other, 'Desk/').dblclick()
  await row(other, 'Desk/c.txt').click()
  await other.keyboard.press('Control+x')
  // The cut has nothing on the disk to poll for, because c.txt only moves when it is pasted. The
  // pause lets it finish before the other window comes to the front.
  await other.waitForTimeout(500)
  await window.bringToFront()
  await row(window, 'Desk/Tour/Photos/').dblclick()
  await row(window, 'Desk/Tour/Photos/b.txt').click()
  await window.keyboard.press('Control+v')
  await expect.poll(() => ls('Tour', 'Photos')).toEqual(['b.txt', 'c.txt'])
  // Unlike the copied files above, c.txt must also disappear from where it was.
  await expect.poll(() => ls()).toEqual(['Letters', 'Tour', 'a.txt', 'b.txt'])

  // In a text field, the menu pastes files too.
  copy('a.txt')
  await window.evaluate(() => {
    const field = Object.assign(document.createElement('input'), {
      id: 'letter',
      style: 'position: fixed; top: 300px; left: 300px; z-index: 1',
    })
    // The field shows what the paste event carried: the name of the first file, or `nothing` if it
    // came without files.
    field.addEventListener('paste', ({ clipboardData }) => (field.value = clipboardData?.files[0]?.name ?? 'nothing'))
    document.body.append(field)
  })
  const field = window.locator('#letter')
  await field.click({ button: 'right' })
  await window.getByRole('menuitem', { name: 'Paste' }).click()
  await expect.poll(() => field.inputValue()).toBe('a.txt')
  await field.evaluate((element) => element.remove())
})

test.each([
  ['a click', 'the list of models'],
  ['Control+Tab', 'the list of models'],
  ['Control+Tab', 'the chat’s menu'],
])('whoever goes by %s to the tab of their text writes on there, and not in %s that they had open', async (how, opened) => {
  const { app, provider, window } = await sharedChatApp({ display })
  const desk = newDesk(app)
  const file = path.join(desk.folder, 'tour.txt')
  writeFileSync(file, 'On Monday')
  provider.answer('A fine tour.')
  await say(window, 'Plan the tour')
  await window.getByRole('region', { name: 'Messages' }).getByText('A fine tour.').waitFor()
  await window.keyboard.press('Control+t')
  await window.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Files' }).click()
  // The empty name stands for the folder itself, so the first double-click opens the folder and
  // the second one the file in it.
  for (const item of ['', 'tour.txt']) await window.locator(`[data-file-system-item="${desk.name}/${item}"]`).dblclick()
  await window.getByText('On Monday').click()
  await window.keyboard.press('Control+End')
  await window.keyboard.type(' we leave')
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('On Monday we leave')
  // Goes back from the second tab, with the text, to the first one with the chat. Control+Tab
  // later leads forward again.
  await window.keyboard.press('Control+Shift+Tab')
  const [name, inside] = opened === 'the chat’s menu' ? ['Chat menu', '[role=menu]'] : [/Model Large/, '[placeholder="Search models"]']
  await window.locator('[data-app-tab-active]').getByRole('button', { name }).last().click()
  await window.locator(inside).waitFor()
  await window.waitForTimeout(500) // The list has faded in.
  await (how === 'a click' ? tabs(window).last().click() : window.keyboard.press(how))
  await window.waitForTimeout(500) // They look where they are.
  // There is no click in the text before this. The words only end up after `we leave` if both the
  // keyboard and the caret's place have come back.
  await window.keyboard.type(' and sing')
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('On Monday we leave and sing')
  expect(await window.locator(inside).count()).toBe(0)
})
