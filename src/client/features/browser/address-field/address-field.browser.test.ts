/*
 * Drives the AddressFields scene in a real browser and checks both what the person sees and what
 * the scene was asked to do. The scene appends its callbacks and server requests to one global
 * array, which the tests read and empty through the calls helper. An expectation therefore covers
 * what happened since the previous read, and the order of reads matters. The helpers address a row
 * by its data-tab: new, page or folder. Texts and counts in the expectations follow from the
 * scripted pages, folder entries and suggestions of the scene.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

/** The scene has no site icons. */
const NO_ICONS = /status of 404/
const open = () => openScene(import.meta.url, 'AddressFields', { expectedErrors: NO_ICONS })
/**
 * Empties the array in place, because the scene goes on writing to the same one. A call that has
 * been read can't satisfy a later expectation.
 */
const calls = (page: Page) => page.evaluate(() => (globalThis as typeof globalThis & { calls: unknown[] }).calls.splice(0))
const row = (page: Page, tab: string) => page.locator(`[data-tab=${tab}]`)
const field = (page: Page, tab: string) => row(page, tab).getByRole('combobox', { name: 'Address' })
const offered = (page: Page) => page.getByRole('listbox', { name: 'Suggestions' }).getByRole('option')

test('the field completes an address, offers searches as they arrive, and opens the selected one', async () => {
  const page = await open()
  // A new tab already has the focus.
  await expect.poll(() => field(page, 'new').evaluate((input) => input === document.activeElement)).toBe(true)
  await page.keyboard.type('cho')
  await expect.poll(() => offered(page).count()).toBe(6)
  // End accepts the completion: the typed “cho” becomes “choir.test”. Enter then opens it with
  // https added, which the typed entry reports as isSchemeGuessed.
  await page.keyboard.press('End')
  expect(await field(page, 'new').inputValue()).toBe('choir.test')
  await page.keyboard.press('Enter')
  expect(await calls(page)).toEqual([
    ['suggestions', { words: 'cho' }],
    ['site', 'https://choir.test'],
    ['typed', { url: 'https://choir.test', isSchemeGuessed: true }],
  ])

  // A click on the shortened address turns it into a field with the full one. The text typed next
  // replaces that address without any deletion.
  await row(page, 'page').getByText('/times?from=Bern').click()
  expect(await field(page, 'page').inputValue()).toBe('https://rail.test/times?from=Bern')
  await page.keyboard.type('spring tour')
  await offered(page).getByText('spring tour today').waitFor()
  for (let count = 0; count < 3; count++) await page.keyboard.press('ArrowDown')
  // After a move through the rows, the first Escape only returns to the first row. The list has to
  // stay open, since the next step clicks in it.
  await page.keyboard.press('Escape')
  expect(await offered(page).first().getAttribute('aria-selected')).toBe('true')
  await offered(page).getByText('spring tour near me').click()
  // Just the last call is compared, as requests for suggestions come before it and their number
  // isn't fixed.
  expect((await calls(page)).slice(-1)).toEqual([['site', expect.stringContaining('spring%20tour%20near%20me')]])
  // The search wasn't recorded as a typed address.
  await row(page, 'page').getByText('/?q=spring').waitFor()

  await field(page, 'page').focus()
  await page.keyboard.type('half')
  // No row was chosen with the arrows this time, so a single Escape drops “half” and brings back
  // the address of the search page.
  await page.keyboard.press('Escape')
  expect(await field(page, 'page').inputValue()).toContain('spring')
  await field(page, 'page').focus()
  await page.keyboard.type('/srv/choir/secret plan')
  // A text that starts with a slash goes to onTypedPath as it stands, with its space unencoded,
  // and not to a web search.
  await page.keyboard.press('Enter')
  // Whether searches were offered for the earlier text depends on the typing speed.
  expect((await calls(page)).slice(-1)).toEqual([['path', '/srv/choir/secret plan']])
})

test('once the completion is gone, Return opens exactly what stands in the field', async () => {
  const page = await open()
  const input = field(page, 'new')
  const completed = offered(page).first().getByText('Tour of the choir')
  for (const key of ['Delete', 'Backspace', 'Escape']) {
    await input.focus()
    await page.keyboard.type('choir.test/to')
    await completed.waitFor()
    await page.keyboard.press(key)
    await page.keyboard.press('Enter')
    // The key is part of the compared list so that a failure shows which of the three keys caused
    // it.
    expect([key, ...(await calls(page))]).toContainEqual(['site', 'https://choir.test/to'])
  }

  await input.focus()
  await page.keyboard.type('choir.test/to')
  await completed.waitFor()
  // Selected text is deleted together with the completion.
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Backspace')
  // Had Backspace removed just the completion, “choir.test/to” would still be here.
  expect(await input.inputValue()).toBe('')
  // All tests share the clipboard, so the text arrives without it.
  await input.evaluate((element: HTMLInputElement) => {
    // Inserts the text at the start and leaves the caret behind it. This fires no event by itself,
    // so the input event is sent by hand, and it has to bubble to reach React's listener at the
    // root.
    element.setRangeText('choir.test/to', 0, 0, 'end')
    element.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertFromPaste' }))
  })
  await page.keyboard.press('Enter')
  expect(await calls(page)).toContainEqual(['site', 'https://choir.test/to'])

  // Nobody would see a completion behind a text that fills the field.
  await row(page, 'new').evaluate((narrow) => (narrow.style.width = '80px'))
  await input.focus()
  await page.keyboard.type('choir.test/to')
  // The page is still offered in the list at this width, but Enter must open the typed text and
  // not that page.
  await offered(page).getByText('Tour of the choir').waitFor()
  await page.keyboard.press('Enter')
  expect(await calls(page)).toContainEqual(['site', 'https://choir.test/to'])
})

test('above a folder, the field leads to its parents, to typed paths, and close to missing ones', async () => {
  const page = await open()
  const folder = row(page, 'folder')
  // The folder on show is /srv/choir/music, so this button is its parent. A plain click visits it
  // in the same tab, while the middle button and the menu open it in a new tab behind.
  await folder.getByRole('button', { name: 'choir' }).click()
  await folder.getByRole('button', { name: 'choir' }).click({ button: 'middle' })
  await folder.getByRole('button', { name: 'choir' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in new tab' }).click()
  expect(await calls(page)).toEqual([
    ['visit', '/files?root=%2Fsrv%2Fchoir'],
    ['openScreen', '/files?root=%2Fsrv%2Fchoir', { behind: true, newTab: true }],
    ['openScreen', '/files?root=%2Fsrv%2Fchoir', { behind: true, newTab: true }],
  ])
  // Far to the right of the trail's buttons, where a click opens the field with the whole path.
  await folder.click({ position: { x: 700, y: 15 } })
  expect(await field(page, 'folder').inputValue()).toBe('/srv/choir/music')
  await page.keyboard.type('/srv/choir/t')
  // The matching folder comes first as the completion, then the path exactly as typed, then the
  // other entries. Two steps down thus reach “tour plan.md”.
  await expect.poll(() => offered(page).allTextContents()).toEqual(['Tour 2027', '/srv/choir/t', 'tour plan.md', 'Letters'])
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  // Tab takes the chosen row into the field without opening it. Enter then has it located first,
  // and the answer that it is a file leads to a file address instead of a root.
  await page.keyboard.press('Tab')
  expect(await field(page, 'folder').inputValue()).toBe('/srv/choir/tour plan.md')
  await page.keyboard.press('Enter')
  // Each look takes the calls away, and the second one comes a moment later.
  const seen: unknown[] = []
  await expect
    .poll(async () => {
      seen.push(...(await calls(page)))
      return seen
    })
    .toEqual([
      ['locate', { typed: '/srv/choir/tour plan.md' }],
      ['visit', '/files?file=%2Fsrv%2Fchoir%2Ftour+plan.md'],
    ])
  await field(page, 'folder').focus()
  await page.keyboard.type('/srv/gone/t')
  // The scripted listing answers for any folder, so even /srv/gone offers three entries besides
  // the typed path.
  await expect.poll(() => offered(page).count()).toBe(4)
  // The same if the row was chosen while it was below the first one.
  await page.keyboard.press('ArrowDown')
  // The second row is the typed path itself. Its lookup reports it as missing with /srv/choir as
  // the nearest folder, and the list is replaced instead of a visit.
  await page.keyboard.press('Enter')
  await expect.poll(() => offered(page).allTextContents()).toEqual(['/srv/choirClosest folder', 'Search the web for “/srv/gone/t”'])
  expect(await page.getByRole('status').getByText('There’s nothing at “/srv/gone/t”.').count()).toBe(1)
  await page.keyboard.press('Enter')
  expect((await calls(page)).slice(-1)).toEqual([['visit', '/files?root=%2Fsrv%2Fchoir']])
})

test('bookmarks open like typed pages, can be renamed and moved, and can be restored after their removal', async () => {
  const page = await open()
  const tiles = page.getByRole('list', { name: 'Bookmarks' }).getByRole('button')
  // The name is the last element in a tile. A bookmark without a title shows its host, here
  // rail.test.
  const names = () => tiles.evaluateAll((all) => all.map(({ lastElementChild }) => lastElementChild?.textContent))
  await tiles.nth(0).click()
  expect(await calls(page)).toEqual([
    ['open', 'https://choir.test/'],
    ['typed', { url: 'https://choir.test/' }],
  ])
  const choose = async (tile: string, item: string) => {
    await tiles.getByText(tile, { exact: true }).click({ button: 'right' })
    await page.getByRole('menuitem', { name: item }).click()
  }
  const name = page.getByRole('textbox', { name: 'Bookmark name' })
  // The focus could return to this tile from the next menu.
  await tiles.getByText('Map', { exact: true }).click({ button: 'right' })
  await page.keyboard.press('Escape')
  await choose('Choir', 'Rename')
  await page.keyboard.type('Singing')
  // Escape discards the new name, while leaving the box by a click elsewhere, as below, saves it.
  await page.keyboard.press('Escape')
  await name.waitFor({ state: 'detached' })
  expect(await names()).toEqual(['Choir', 'rail.test', 'Map'])
  await choose('Choir', 'Rename')
  await page.keyboard.type('Singing')
  await page.getByRole('heading', { name: 'Recent pages' }).click()
  await expect.poll(names).toEqual(['Singing', 'rail.test', 'Map'])

  await tiles.nth(2).dragTo(tiles.nth(0))
  await expect.poll(names).toEqual(['Map', 'Singing', 'rail.test'])
  await choose('rail.test', 'Remove from Bookmarks')
  await expect.poll(names).toEqual(['Map', 'Singing'])
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(names).toEqual(['Map', 'Singing', 'rail.test'])

  await page.getByRole('list', { name: 'Often visited' }).getByRole('button').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Hide this site' }).click()
  await page.getByText('Hidden from the start page').waitFor()
  // The Undo of the removed bookmark may still be on screen, so the last one is taken.
  await page.getByRole('button', { name: 'Undo' }).last().click()
  // The one site in the scene's frequent list. Hiding it reports isHidden as true, and Undo
  // reports false for the same address.
  const hidden = { url: 'https://choir.test/' }
  await expect.poll(() => calls(page)).toEqual([true, false].map((isHidden) => ['hidden', { isHidden, ...hidden }]))
})
