/*
 * Starts real app windows and checks what surrounds their content: theme and zoom, the menus,
 * keyboard control, error records, captures and developer mode. The first two tests prepare a home
 * folder of their own, because the app has to find certain files there when it starts. The others
 * take their app from `sharedApp`. Key presses and clicks go in through the page, and results are
 * read from the page, the app's output or its files, mostly by polling, as they arrive some time
 * after the input.
 */
import { globSync, readFileSync } from 'node:fs'
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { SIZE } from './app/chat-app.ts'
import { sharedApp } from './app/shared-app.ts'
import { startApp } from './app/start-app.ts'

/**
 * Reads the zoom from the first child of the root that isn't hidden. While a page is loading, that
 * element may be missing or the evaluation may be cut off; the 0 returned then matches no expected
 * zoom, so a poll goes on instead of failing.
 */
const zoomOf = (window: Page) =>
  window
    .evaluate(() => Number(getComputedStyle(document.querySelector('#root > div:not([hidden])')!).getPropertyValue('--app-zoom')))
    .catch(() => 0)

test('a window starts with the stored theme and zoom, at its earlier position', async () => {
  const home = await mkdtemp(path.join(tmpdir(), 'tesselwick-home-'))
  // Registered before the app starts, so the folder is also removed when a later step fails.
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }))
  await mkdir(path.join(home, 'data'))
  // The preferences have to be in place before the launch. The zoom isn't among them: the test
  // sets it by key below, and the reload then has to find it.
  await writeFile(path.join(home, 'data/machine-preferences.json'), '{"theme":"dark"}')
  const app = await startApp({ home })
  const window = await app.window()
  await window.getByRole('navigation', { name: 'Places' }).waitFor()
  await window.keyboard.press('Control+t')
  await window.getByRole('tab', { name: 'New tab', selected: true }).waitFor()
  await window.keyboard.press('Control+=')
  await expect.poll(() => zoomOf(window)).toBe(1.1)

  // What the page contains before any of its own scripts has run.
  await window.addInitScript(() =>
    document.addEventListener('readystatechange', () => {
      // At 'interactive' the HTML is parsed, but deferred and module scripts haven't run yet. What
      // is recorded here is therefore the page as it was delivered. An init script only takes
      // effect from the next navigation on, hence the reload.
      if (document.readyState !== 'interactive') return
      const { classList, style } = document.documentElement
      const frame = document.getElementById('first-frame')!
      Object.assign(globalThis, {
        first: [classList.contains('dark'), style.getPropertyValue('--first-zoom'), frame.checkVisibility(), frame.textContent],
      })
    }),
  )
  await window.reload()
  await window.getByRole('tab', { name: 'New tab', selected: true }).waitFor()
  // In order: the dark class, the zoom as a style property, whether the first frame is visible,
  // and its text, in which the labels follow each other without spaces.
  expect(await window.evaluate(() => (globalThis as unknown as { first: unknown }).first)).toEqual([
    true,
    '1.1',
    true,
    'ChatFilesBrowserApps',
  ])
  // Once the app has drawn itself, it has the same zoom as the first frame, which is no longer
  // visible.
  expect([await zoomOf(window), await window.locator('#first-frame').isVisible()]).toEqual([1.1, false])
})

test('the app’s menu stands beside the buttons of the window, on whichever side the browser draws them', async () => {
  const home = await mkdtemp(path.join(tmpdir(), 'tesselwick-home-'))
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }))
  await mkdir(path.join(home, '.config/gtk-3.0'), { recursive: true })
  // In this setting, names before the colon stand on the left and names after it on the right. All
  // three buttons are thus on the left here, and none on the right.
  await writeFile(path.join(home, '.config/gtk-3.0/settings.ini'), '[Settings]\ngtk-decoration-layout=close,minimize,maximize:\n')
  const app = await startApp({ home })
  const window = await app.window()
  const bar = async () => {
    const menu = (await window.getByRole('button', { name: 'Menu', exact: true }).boundingBox())!
    const last = (await window.getByRole('button', { name: 'Activity' }).boundingBox())!
    return { left: menu.x, right: (await window.evaluate(() => innerWidth)) - last.x - last.width }
  }
  // The distance in pixels from the window's edge, with the window's buttons on that side and
  // without them.
  const [beside, alone] = [110, 16]
  expect(await bar()).toEqual({ left: beside, right: 8 })
  const browser = await window.context().newCDPSession(window)
  // Hebrew is written from right to left, so after the reload the menu is expected at the other
  // end. `left` is then 16 and `right` 112, though `bar` still measures the same two buttons.
  await browser.send('Emulation.setLocaleOverride', { locale: 'he_IL' })
  await window.reload()
  expect(await bar()).toEqual({ left: alone, right: beside + 2 })
})

test('the zoom changes by the same steps in every window, and each key press and menu item counts once', async () => {
  const { app, window } = await sharedApp()
  await window.keyboard.press('Control+n')
  const other = await app.window(1)
  await other.getByRole('navigation').waitFor()
  // The text is only shown for a moment.
  const said = window.getByText('125%').waitFor()
  for (const zoom of [1.1, 1.25]) {
    await window.keyboard.press('Control+=')
    // Only one window gets the key, but both must reach the step before the next press. From 1 the
    // steps lead to 1.1 and 1.25, and the menu item below adds the one to 1.5.
    await expect.poll(() => Promise.all([window, other].map(zoomOf))).toEqual([zoom, zoom])
  }
  await said

  await window.keyboard.press('F10')
  // The letter goes to whatever has the focus, so 'v' may only follow once the menu bar has it.
  await expect.poll(() => window.evaluate(() => document.activeElement?.textContent)).toBe('File')
  await window.keyboard.press('v')
  await window.getByRole('menuitem', { name: 'Zoom In' }).click()
  await expect.poll(() => Promise.all([window, other].map(zoomOf))).toEqual([1.5, 1.5])
  // The menu of the bar has to be gone before the button opens the other one, or the next clicks
  // could find items of both.
  await expect.poll(() => window.getByRole('menu').count()).toBe(0)

  await window.getByRole('button', { name: 'Menu', exact: true }).click()
  await window.getByRole('menuitem', { name: 'View' }).click()
  await window.getByRole('menuitem', { name: 'Actual Size' }).click()
  await expect.poll(() => Promise.all([window, other].map(zoomOf))).toEqual([1, 1])
})

test('a window can be used by keyboard alone: tabs, history and the command menu', async () => {
  const { window } = await sharedApp()
  const tabs = window.getByRole('banner').getByRole('tab')
  /** The index of the selected tab, and its name. */
  const up = () =>
    tabs.evaluateAll((all) => {
      // `findIndex` counts from 0 and gives -1 if no tab is selected. The result is then '0
      // undefined', which equals no expected text, so polls continue until a tab is up.
      const index = all.findIndex((tab) => tab.ariaSelected === 'true')
      return `${index + 1} ${all[index]?.ariaLabel}`
    })
  const menu = window.getByRole('dialog', { name: 'Search chats, files, pages, apps and settings' })
  const press = (keys: string) => window.keyboard.press(keys)

  await press('Control+t')
  await expect.poll(up).toBe('2 New tab')
  await press('Control+k')
  // The typing below goes to the focused element, so it has to wait until the menu's field is
  // there.
  await menu.getByRole('combobox').waitFor()
  await window.keyboard.type('chat')
  await press('Enter')
  await expect.poll(() => menu.count()).toBe(0)
  await expect.poll(up).toBe('2 Chats')
  await press('Alt+ArrowLeft')
  await expect.poll(up).toBe('2 New tab')
  await press('Alt+ArrowRight')
  await expect.poll(up).toBe('2 Chats')

  await press('Control+1')
  await expect.poll(up).toBe('1 Chats')
  await press('Control+Tab')
  await expect.poll(up).toBe('2 Chats')
  // While the menu is open, the close-tab shortcut closes the menu, and the other shortcuts wait.
  await press('Control+k')
  await menu.waitFor()
  await press('Control+Tab')
  await press('Control+w')
  await expect.poll(() => menu.count()).toBe(0)
  // Both shortcuts were pressed with the menu open. Had Control+Tab got through, tab 1 would be
  // up, and had Control+w reached the tabs, only one would be left.
  expect([await tabs.count(), await up()]).toEqual([2, '2 Chats'])
  await press('Control+w')
  await expect.poll(() => tabs.count()).toBe(1)
  // The tab closed just before comes back with its place and its page, and is selected.
  await press('Control+Shift+t')
  await expect.poll(up).toBe('2 Chats')

  // Moves to the search in the chat list, which opens for this.
  await press('Control+l')
  await expect.poll(() => window.evaluate(() => document.activeElement?.ariaLabel)).toBe('Search chats')
  // The results stay while the person looks at another tab or place.
  await window.keyboard.type('choir')
  await press('Control+1')
  await expect.poll(up).toBe('1 Chats')
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  // Tab 1 went to another place meanwhile. The search belongs to tab 2 and must still hold its
  // words when that tab returns.
  await press('Control+2')
  await expect.poll(up).toBe('2 Chats')
  expect(await window.getByRole('combobox', { name: 'Search chats' }).inputValue()).toBe('choir')
})

test('“Chat” leads to the whole inbox, also after somebody has looked at archived chats', async () => {
  const { window } = await sharedApp()
  // The button is named after the filter in force, so finding it by name also tells which filter
  // that is.
  const filter = (name: string) => window.getByRole('complementary', { name: 'Inbox' }).getByRole('button', { name, exact: true })
  await filter('Inbox').click()
  await window.getByRole('menuitemradio', { name: 'Archived' }).click()
  await filter('Archived').waitFor()
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  await window.getByRole('button', { name: 'Chat', exact: true }).click()
  await filter('Inbox').waitFor()
  // A button named 'Inbox' alone wouldn't show that the archived filter is gone.
  expect(await filter('Archived').count()).toBe(0)
})

test('a right-click offers actions for the text under it, and carries them out', async () => {
  const { app, window } = await sharedApp()
  // The test adds a text field of its own, at a fixed place above the page, so that the menu is
  // tested on known text.
  await window.evaluate(() => {
    const field = document.createElement('input')
    field.value = 'three small words'
    field.style.cssText = 'position: fixed; top: 300px; left: 300px; z-index: 1'
    document.body.append(field)
  })
  const field = window.getByRole('textbox')
  const selected = () => field.evaluate((element: HTMLInputElement) => [element.selectionStart, element.selectionEnd])
  await field.click({ button: 'right' })
  await expect.poll(() => window.getByRole('menuitem').allTextContents()).toEqual(['Undo', 'Redo', 'Cut', 'Copy', 'Paste', 'Select all'])
  await window.getByRole('menuitem', { name: 'Select all' }).click()
  // The text has 17 characters, 5 + 1 + 5 + 1 + 5, so a selection from 0 to 17 is all of it.
  await expect.poll(selected).toEqual([0, 17])
  await field.click({ button: 'right' })
  await window.getByRole('menuitem', { name: 'Cut' }).click()
  await expect.poll(() => field.inputValue()).toBe('')
  await field.click({ button: 'right' })
  await window.getByRole('menuitem', { name: 'Paste' }).click()
  // The field was empty before, so these words can only have come from the clipboard that Cut
  // filled.
  await expect.poll(() => field.inputValue()).toBe('three small words')

  await field.fill('recieve')
  const first = async () => {
    // A menu keeps the items it was opened with, and the spelling suggestion may not be ready at
    // the first click. Each poll therefore closes the menu and opens a new one. The position near
    // the field's left edge puts the click on the word.
    await window.keyboard.press('Escape')
    await field.click({ button: 'right', position: { x: 10, y: 10 } })
    return window.getByRole('menuitem').first().textContent()
  }
  await expect.poll(first).toBe('receive')
  await window.getByRole('menuitem', { name: 'receive' }).click()
  await expect.poll(() => field.inputValue()).toBe('receive')
  await window.keyboard.press('Control+z')
  await expect.poll(() => field.inputValue()).toBe('recieve')
  // Called for its effect alone: it opens the menu again on the misspelt word that the undo
  // brought back.
  await first()
  await window.getByRole('menuitem', { name: 'Add to dictionary' }).click()
  // A known word gets no suggestion, so the menu begins with its usual first item again.
  await expect.poll(first).toBe('Undo')
  expect(readFileSync(globSync(path.join(app.home, 'data/browser/*/profile/Default/Custom Dictionary.txt'))[0], 'utf8')).toMatch(
    /^recieve$/m,
  )
})

test('uncaught errors in a window are recorded with the app’s own, and observers that resize each other are named', async () => {
  const { app, window } = await sharedApp()
  await window.getByText('Press New to start a chat').waitFor()
  await window.evaluate(() => {
    // Thrown from a timer, the error is uncaught in the page. Thrown directly, it would reject the
    // `evaluate` call and fail the test.
    setTimeout(() => {
      throw new Error('thrown by the page')
    })
    void Promise.reject('refused by the page')
    const box = document.body.appendChild(document.createElement('section'))
    box.id = 'growing'
    let height = 1
    new ResizeObserver(() => {
      // Each report changes the size that is being observed, which makes the browser complain of a
      // loop. The height goes from 2 to 5 and then stays, so the loop ends by itself.
      if (height < 5) box.style.height = `${++height}px`
    }).observe(box)
  })
  // The errors arrive in no fixed order, so each is waited for separately, and the message tells
  // which one didn't come.
  for (const words of ['thrown by the page', 'refused by the page', 'ResizeObserver loop', 'section#growing (made at'])
    await expect.poll(() => app.said(), { message: words }).toContain(words)
  // Violations of the window's content policy are reported in the same way. The app itself must not cause any.
  expect(app.said()).not.toContain('TrustedScript')
})

test('in developer mode, a window can be captured without the capture’s thumbnail, cropped, and deleted with the original', async () => {
  const { app, window } = await sharedApp()
  await window.getByText('Press New to start a chat').waitFor()
  await window.keyboard.press('Control+,')
  await window.getByRole('switch', { name: 'Developer mode' }).click()
  await window.keyboard.press('Escape')
  const folder = path.join(app.home, 'data/captures')
  // The folder may not exist before the first capture, which counts as no pictures. The names are
  // paths relative to it, and sorting them gives the places that the test relies on below.
  const pictures = async () =>
    (await readdir(folder, { recursive: true }).catch(() => [])).filter((name) => name.endsWith('.png')).toSorted()
  await window.locator('[data-capture-ui]').waitFor({ state: 'attached' })
  await window.keyboard.press('Control+Shift+S')
  const edit = window.getByRole('button', { name: 'Edit the capture' })
  const shown = () => edit.locator('img').getAttribute('src')
  // Reading this waits for the first capture's thumbnail, so the second capture is taken while one
  // is on screen.
  const first = await shown()
  await window.keyboard.press('Control+Shift+S')
  await expect.poll(pictures).toHaveLength(2)
  await expect.poll(shown).not.toBe(first)
  const corner = { height: 200, left: SIZE.width - 260, top: SIZE.height - 200, width: 260 }
  const corners = (await pictures()).map((name) => sharp(path.join(folder, name)).extract(corner).raw().toBuffer())
  // The first capture was taken before there was a thumbnail, the second with one showing. Equal
  // pixels in the bottom right corner, 260 by 200, mean that it was left out. Raw pixels are
  // compared, not the encoded files.
  expect((await corners[1]).equals(await corners[0])).toBe(true)

  await edit.click()
  const box = (await window.locator('canvas').boundingBox())!
  await window.mouse.move(box.x, box.y)
  await window.mouse.down()
  // Dragging from the top left corner to the middle selects half the width and half the height.
  await window.mouse.move(box.x + box.width / 2, box.y + box.height / 2)
  await window.mouse.up()
  await window.keyboard.press('Enter')
  await expect.poll(pictures).toHaveLength(3)
  // Sorted, the path in 'originals' comes first, then the two captures. The last one is the later
  // capture, which was edited.
  const [original, , cropped] = await pictures()
  expect(path.dirname(original)).toBe('originals')
  // The original is kept before the picture is cropped.
  await expect.poll(async () => (await sharp(path.join(folder, cropped)).metadata()).width).toBe(SIZE.width / 2)

  const trash = window.getByRole('button', { name: 'Move to the Trash' })
  await edit.hover()
  await trash.click()
  const told = window.getByText('Moved the capture to the Trash')
  // The first deletion is taken back, and the notice has to go before the second, or `told` could
  // find the old one.
  await window.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(() => told.count()).toBe(0)
  await edit.hover()
  await trash.click()
  await told.hover()
  await window.getByRole('button', { name: 'Dismiss' }).click()
  // Of three files, the cropped picture and its original are gone. The first capture remains.
  await expect.poll(pictures).toHaveLength(1)
})

test('in developer mode a strip leads to the debug pages, and without it neither exists', async () => {
  const { window } = await sharedApp()
  await window.getByText('Press New to start a chat').waitFor()
  const setDeveloperMode = async (isOn: boolean) => {
    await window.keyboard.press('Control+,')
    const developerMode = window.getByRole('switch', { name: 'Developer mode' })
    // The switch is only clicked if it stands differently, so the function can be called whatever
    // the mode is.
    if ((await developerMode.isChecked()) !== isOn) await developerMode.click()
    await window.keyboard.press('Escape')
  }
  await setDeveloperMode(false)
  const fetched: string[] = []
  // Listening starts before the reload, so the scripts that the page loads from its beginning are
  // included.
  window.on('request', (request) => fetched.push(path.basename(request.url())))
  const forDevelopers = () => fetched.filter((file) => /^(debug|developer)-.*\.js$/.test(file))
  await window.reload()
  await window.getByText('Press New to start a chat').waitFor()
  // An empty list proves something only after the page has begun to fetch its late scripts, so the
  // test waits for one of those first.
  await expect.poll(() => fetched.some((file) => file.startsWith('late-settings'))).toBe(true)
  expect(forDevelopers()).toEqual([])
  await setDeveloperMode(true)
  const strip = window.getByRole('toolbar', { name: 'Developer strip' })
  await strip.getByRole('button', { name: 'Debug pages' }).click()
  await window.getByRole('combobox', { name: 'Find a state' }).fill('note pick')
  expect(forDevelopers().length).toBeGreaterThan(1)
  await window.keyboard.press('Enter')
  const state = window.locator('[data-debug-state="picked-with-note"]')
  // The state's top edge has to be above the window's lower edge, which means that the page has
  // scrolled to it.
  await expect.poll(() => state.evaluate((element) => element.getBoundingClientRect().top)).toBeLessThan(SIZE.height)
  // The header doesn't move, however far down the state is.
  await window.getByRole('button', { name: 'Questions' }).click()
  await window.getByRole('option', { name: 'Questions' }).first().waitFor()
  await window.keyboard.press('Escape')

  // `void` keeps the promise from being returned. Otherwise `evaluate` would wait for it and fail,
  // and the page would have no unhandled rejection to show.
  await window.evaluate(() => void Promise.reject(new Error('Only a developer reads this')))
  await strip.getByRole('button', { name: /error/ }).click()
  await window.getByText('Error: Only a developer reads this').waitFor()
  await window.keyboard.press('Escape')

  await setDeveloperMode(false)
  // One count for both: it is 0 only when neither the strip nor the debug page's state is left.
  await expect.poll(() => strip.or(state).count()).toBe(0)
})
