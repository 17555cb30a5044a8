/*
 * Drives the small scene with real keys and clicks and reads the outcome from the page: what was
 * opened is in its `output`, and the focus is in `document.activeElement`. The search through the
 * disks answers only when a test calls `find`, so each test decides whether files come before or
 * after a key. Results and focus change a moment after a key, which is why many checks poll.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

/**
 * An element without a label gives its tag name, such as BODY when nothing has the focus.
 */
const holder = (page: Page) => page.evaluate(() => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.tagName)
/**
 * The scene adds to this text and never clears it. A second choice in the same test is therefore
 * looked for as a part of it, or together with what came before.
 */
const said = (page: Page) => page.locator('output').textContent()
const menu = (page: Page) => page.getByRole('dialog', { name: 'Search chats, files, pages, apps and settings' })
const options = (page: Page) => page.getByRole('option')
/** The search through the disks finds these files so far. Without any, it ends. */
const find = (page: Page, ...paths: string[]) =>
  page.evaluate((all) => (window as unknown as { findFiles: (...paths: string[]) => void }).findFiles(...all), paths)

test('typing finds a chat, its shortcuts select it, and the focus ends in its box', async () => {
  const page = await openScene(import.meta.url, 'FewChats')
  await page.getByText('6 chats').waitFor()
  await page.keyboard.press('Control+k')
  // Of the six chats, number 3 is archived, which leaves five. The next word finds that very chat.
  expect(await options(page).allTextContents()).toHaveLength(5)
  await page.keyboard.type('boiler')
  // The text of a row is joined without spaces, so the mark “Archived” follows the title directly.
  await expect.poll(() => options(page).allTextContents()).toEqual(['What a boiler costsArchived'])
  // Follows the id from the field to the row, which fails if the two number the rows differently.
  const selected = await page.getByRole('combobox').getAttribute('aria-activedescendant')
  expect(await page.locator(`[id="${selected}"]`).textContent()).toContain('boiler')
  await page.keyboard.press('Enter')
  await expect.poll(() => said(page)).toBe('/chats/2026-10-14-chat-3')
  await expect.poll(() => holder(page)).toBe('Message')

  await page.keyboard.press('Control+k')
  // The letters match the chat “Train to Gothenburg” and the page “Train times”. One ArrowDown
  // moves from the first to the second, so Enter opens the page.
  await page.keyboard.type('tr')
  await expect.poll(() => options(page).count()).toBe(2)
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect.poll(() => said(page)).toContain('https://www.rail.example/times')
  await page.keyboard.press('Control+k')
  await page.keyboard.type('zzz')
  await page.getByText('Searching…').waitFor()
  // Without paths, the search reports that it is complete. Until then the list says “Searching…”,
  // as more could still be found.
  await find(page)
  await page.getByText('No chat, file, page, app or setting matches “zzz”').waitFor()
})

test('Enter opens nothing that only has some of the words, unless the person moves to it', async () => {
  const page = await openScene(import.meta.url, 'FewChats')
  await page.keyboard.press('Control+k')
  await page.keyboard.type('letter for Mr Peeters')
  // The row is listed because some of the words match, but it isn't selected.
  expect(await options(page).first().textContent()).toBe('Letter to the landlord')
  await page.keyboard.press('Enter')
  // Nothing was opened, the menu is still there, and no row is selected.
  expect([await said(page), await menu(page).count(), await page.locator('[aria-selected=true]').count()]).toEqual(['', 1, 0])
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect.poll(() => said(page)).toBe('/chats/2026-10-14-chat-0')
})

test('files that are found while somebody chooses stay below what is selected, and Enter opens what was seen', async () => {
  const page = await openScene(import.meta.url, 'FewChats')
  const labels = () => options(page).allTextContents()
  const selected = () => page.locator('[aria-selected=true]').textContent()
  // Waits for the chats, so that the search has them from its first letter on.
  await page.getByText('6 chats').waitFor()
  await page.keyboard.press('Control+k')
  await page.keyboard.type('train')
  await expect.poll(labels).toEqual(['Train to Gothenburg', 'Train timesrail.example/times'])
  await page.keyboard.press('ArrowDown')
  await expect.poll(selected).toContain('Train times')
  await find(page, '/home/ada/Trips/2025/Train.pdf')
  // The file comes in below the selected row, so the order that the person saw stays as it was.
  await expect.poll(labels).toEqual(['Train to Gothenburg', 'Train timesrail.example/times', 'Train.pdfhome › ada › Trips › 2025'])
  await page.keyboard.press('Enter')
  await expect.poll(() => said(page)).toBe('https://www.rail.example/times')

  // Before a file is found, Enter opens nothing, least of all a page with the file's name.
  await page.keyboard.press('Control+k')
  await page.keyboard.type('tickets.pdf')
  await expect.poll(() => page.getByRole('combobox').inputValue()).toBe('tickets.pdf')
  await page.keyboard.press('Enter')
  expect([await menu(page).count(), await options(page).count()]).toEqual([1, 0])
  await find(page, '/home/ada/Trips/Tickets.pdf')
  // Nothing was selected before, so the first file found becomes the selection.
  await expect.poll(selected).toContain('Tickets.pdf')
  await find(page, '/home/ada/Tickets.pdf', '/home/ada/Trips/Tickets.pdf')
  await expect.poll(() => options(page).count()).toBe(2)
  // The second answer names another file first, yet the one in Trips stays selected.
  expect(await selected()).toContain('Trips')
  await page.keyboard.press('Enter')
  // The path is encoded within a longer address, where each slash becomes `%2F`.
  await expect.poll(() => said(page)).toContain(encodeURIComponent('/home/ada/Trips/Tickets.pdf'))
})

test('a missing path leaves the menu open with a message, and an existing one opens', async () => {
  const page = await openScene(import.meta.url, 'FewChats')
  await page.keyboard.press('Control+k')
  await page.keyboard.type('/home/gone')
  // What is typed before the field is ready is kept as text, and so would Enter be.
  await expect.poll(() => page.getByRole('combobox').inputValue()).toBe('/home/gone')
  await page.keyboard.press('Enter')
  await page.getByText('There’s nothing at “/home/gone”.').waitFor()
  // The scene reports a path as missing if it ends in “gone”, and takes this one for a folder.
  await page.getByRole('combobox').fill('/home/notes')
  await page.keyboard.press('Enter')
  await expect.poll(() => said(page)).toBe('/files?root=%2Fhome%2Fnotes')
  await expect.poll(() => menu(page).count()).toBe(0)
})

test('Escape and a click outside only close the menu, even above a dialog, and so does the shortcut without words', async () => {
  const page = await openScene(import.meta.url, 'FewChats')
  const dialog = page.getByRole('dialog', { name: 'Rename the chat' })
  await page.getByRole('button', { name: 'Ask' }).click()
  await dialog.getByRole('textbox').fill('Soup')
  // With the dialog open, this must do nothing, which the empty output further down confirms. At
  // the end, without a dialog, the same keys add “search”.
  await page.keyboard.press('Control+l')
  // With words in the field, the shortcut would select them and leave the menu open, so the field
  // is emptied first.
  const clearAndPress = async () => {
    await menu(page).getByRole('combobox').fill('')
    await page.keyboard.press('Control+k')
  }
  // Each way of closing starts from the same state: the menu open above the dialog, with a word
  // typed. The point that is clicked lies outside the menu.
  for (const close of [() => page.keyboard.press('Escape'), clearAndPress, () => page.mouse.click(1100, 700)]) {
    await page.keyboard.press('Control+k')
    await menu(page).getByRole('combobox').click()
    await page.keyboard.type('soup')
    expect(await options(page).first().textContent()).toBe('Soup for eleven people')
    await close()
    await expect.poll(() => menu(page).count()).toBe(0)
    expect(await dialog.count()).toBe(1)
    // The focus goes back to the dialog's field, where it was before the menu opened.
    expect(await holder(page)).toBe('Name')
  }
  // With the menu gone, Escape reaches the dialog.
  await page.keyboard.press('Escape')
  await expect.poll(() => dialog.count()).toBe(0)
  expect(await said(page)).toBe('')

  // The dialog closes instead of covering what the person chose.
  await page.getByRole('button', { name: 'Ask' }).click()
  await expect.poll(() => holder(page)).toBe('Name')
  await page.keyboard.press('Control+k')
  // Without words, the first row is already selected, so Enter opens chat 0.
  await page.keyboard.press('Enter')
  await expect.poll(() => dialog.count()).toBe(0)
  await expect.poll(() => holder(page)).toBe('Message')
  await page.keyboard.press('Control+l')
  await expect.poll(() => said(page)).toBe('/chats/2026-10-14-chat-0 search')
})

test('the shortcut in an open search begins the next one', async () => {
  const page = await openScene(import.meta.url, 'FewChats')
  // In the second round the menu still holds “soup”. The shortcut selects it, so typing replaces
  // it; otherwise the field would end up with “soupboiler”.
  for (const words of ['soup', 'boiler']) {
    await page.keyboard.press('Control+k')
    await page.keyboard.type(words, { delay: 20 })
  }
  expect(await page.getByRole('combobox').inputValue()).toBe('boiler')
})

test('the menu does not open during setup', async () => {
  const page = await openScene(import.meta.url, 'FewChats')
  const setSetupUp = (isUp: boolean) =>
    page.evaluate((up) => (window as unknown as { setSetupUp: (up: boolean) => void }).setSetupUp(up), isUp)
  await page.keyboard.press('Control+k')
  await menu(page).waitFor()
  await setSetupUp(true)
  // The open state is derived from the setup's, so an open menu closes by itself.
  await expect.poll(() => menu(page).count()).toBe(0)
  await page.keyboard.press('Control+k')
  // The click also clears the stored search. Without that, the menu would be back as soon as setup
  // ends, and the next shortcut would close it.
  await page.getByRole('button', { name: 'Search chats, files, pages, apps and settings' }).click()
  expect(await menu(page).count()).toBe(0)
  await setSetupUp(false)
  await page.keyboard.press('Control+k')
  await menu(page).waitFor()
})

test('the keys never select a hidden row, however small the window is', async () => {
  const page = await openScene(import.meta.url, 'FewChats', { size: { width: 640, height: 200 } })
  await page.keyboard.press('Control+k')
  await options(page).first().waitFor()
  // Up from the first row wraps around to the last, which is the one furthest out of view.
  await page.keyboard.press('ArrowUp')
  // A row is 28 pixels high, so its top must be above 172 for it to fit in a window of 200. The
  // list scrolls in an effect, hence the poll.
  await expect.poll(async () => (await options(page).last().boundingBox())!.y).toBeLessThan(200 - 28)
  expect(await options(page).last().getAttribute('aria-selected')).toBe('true')
})
