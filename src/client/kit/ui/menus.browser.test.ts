/*
 * Drives the menus and the select of `menus.scenes.tsx` in a real browser, with real keys and
 * mouse events. Each test opens one scene by name, acts on it and reads the result from the focus,
 * from the number of open menus or from the scene's `<output>`. Whatever changes with a delay,
 * such as the focus or a closing menu, is polled instead of read once.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { hasKeyboard } from '../../../../tests/browser/has-keyboard.ts'
import { sharedScene } from '../../../../tests/browser/open-scene.ts'

const focused = (page: Page) => page.evaluate(() => document.activeElement?.textContent)

test('a menu works by keyboard, one Escape closes one menu, and the focus returns', async () => {
  const page = await sharedScene(import.meta.url, 'FileMenu')
  const button = page.getByRole('button', { name: 'File' })
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await page.getByRole('menu').waitFor()
  expect(await button.getAttribute('data-state')).toBe('open')
  await expect.poll(() => focused(page)).toBe('Open')

  // End goes to the last item, "Move to", and ArrowRight opens its submenu.
  await page.keyboard.press('End')
  await page.keyboard.press('ArrowRight')
  await expect.poll(() => focused(page)).toBe('House')
  await page.keyboard.press('Escape')
  // Two menus were open. The first Escape closes only the submenu and gives the focus back to the
  // row that opened it.
  await expect.poll(() => page.getByRole('menu').count()).toBe(1)
  await expect.poll(() => focused(page)).toBe('Move to')
  await page.keyboard.press('Escape')
  await expect.poll(() => page.getByRole('menu').count()).toBe(0)
  await expect.poll(() => focused(page)).toBe('File')
})

test('choosing an item closes a menu unless the item keeps it open, and a disabled item cannot be chosen', async () => {
  const page = await sharedScene(import.meta.url, 'FileMenu')
  await page.getByRole('button', { name: 'File' }).click()
  await page.getByRole('menuitem', { name: 'Star' }).click()
  // `force` skips Playwright's wait for the item to become enabled, which would never end well for
  // a disabled one.
  await page.getByRole('menuitem', { name: 'Print' }).click({ force: true })
  expect(await page.getByRole('menu').count()).toBe(1)
  await page.getByRole('menuitem', { name: 'Open' }).click()
  await expect.poll(() => page.getByRole('menu').count()).toBe(0)
  // The choices in their order: "Star" kept the menu open, "Print" left no trace, and "Open"
  // closed it.
  expect(await page.locator('output').textContent()).toBe('Star Open')
})

// The click is at y = 290 in a window 300 high, so the menu has no space below the pointer. The
// test opens it once to measure the "Delete" row, closes it, and then releases a second
// right-click on that row.
test('the right-click that opens a menu chooses nothing, but a click inside it does', async () => {
  const page = await sharedScene(import.meta.url, 'RowMenu', { size: { width: 500, height: 300 } })
  const remove = page.getByRole('menuitem', { name: 'Delete' })
  // Find out first where the row will appear, because a click is shorter than the search for it.
  await page.mouse.click(200, 290, { button: 'right' })
  await remove.hover()
  const row = (await remove.boundingBox())!
  await page.keyboard.press('Escape')
  await expect.poll(() => page.getByRole('menu').count()).toBe(0)
  // A click that takes 50 ms, however slow this computer is.
  const pointer = await page.context().newCDPSession(page)
  // The protocol counts in seconds, so `after` is also in seconds: 0.05 is 50 ms after the press.
  const pressedAt = Date.now() / 1000
  const send = (type: 'mouseMoved' | 'mousePressed' | 'mouseReleased', after: number, x: number, y: number) =>
    pointer.send('Input.dispatchMouseEvent', { type, x, y, button: 'right', buttons: 2, clickCount: 1, timestamp: pressedAt + after })
  await send('mousePressed', 0, 200, 290)
  // The same if the window is busy and handles the release late.
  await Promise.all([
    page.evaluate(() => {
      // Blocks the page for 600 ms, longer than the 400 ms of `useOpeningReleaseGuard`. A guard
      // that went by the moment of handling would let this release through, but the event's own
      // time is still about 50 ms after the press.
      for (const end = performance.now() + 600; performance.now() < end;);
    }),
    send('mouseMoved', 0.04, row.x + 20, row.y + row.height / 2),
    send('mouseReleased', 0.05, row.x + 20, row.y + row.height / 2),
  ])
  await pointer.detach()
  expect(await page.locator('output').textContent()).toBe('nothing')
  expect(await page.getByRole('menu').count()).toBe(1)
  // This click is pressed inside the panel, so it counts even if it comes soon after the opening.
  await remove.click()
  expect(await page.locator('output').textContent()).toBe('Delete')
  await expect.poll(() => page.getByRole('menu').count()).toBe(0)
})

test('holding the right button and releasing it on an item chooses that item', async () => {
  const page = await sharedScene(import.meta.url, 'RowMenu')
  await page.mouse.move(100, 100)
  await page.mouse.down({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete' }).hover({ force: true })
  // Waits longer than the guard's 400 ms, so that the release counts as a choice.
  await page.waitForTimeout(450)
  await page.mouse.up({ button: 'right' })
  expect(await page.locator('output').textContent()).toBe('Delete')
})

test('a right-click elsewhere opens the menu there', async () => {
  const page = await sharedScene(import.meta.url, 'RowMenu')
  // The second right-click comes while the first menu is still open.
  for (const x of [100, 600]) {
    await page.mouse.click(x, 100, { button: 'right' })
    // `last` picks the newer menu if the old one is still there. Without a box, x counts as 0, so
    // the distance is 100 or 600 and the poll goes on.
    const distance = async () => Math.abs(((await page.getByRole('menu').last().boundingBox())?.x ?? 0) - x)
    await expect.poll(distance).toBeLessThan(5)
  }
})

test('an item that switches something says whether it is on', async () => {
  const page = await sharedScene(import.meta.url, 'RowMenu')
  // The first round finds the item off and switches it on, and the second must find it on.
  for (const isOn of [false, true]) {
    await page.mouse.click(100, 100, { button: 'right' })
    const row = page.getByRole('menuitemcheckbox', { name: 'Hidden files', checked: isOn })
    await row.click()
    await expect.poll(() => page.getByRole('menu').count()).toBe(0)
  }
})

test('a select shows the text of its value and can be changed by keyboard', async () => {
  const page = await sharedScene(import.meta.url, 'Months')
  const select = page.getByRole('combobox', { name: 'Month' })
  // The scene's value is "2", so this shows that the item's text is displayed and not its value.
  expect(await select.textContent()).toBe('February')
  await select.focus()
  await page.keyboard.press('Enter')
  await hasKeyboard(page.getByRole('listbox'))
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect.poll(() => select.textContent()).toBe('March')
})

test('the last item of a long submenu can be reached in a small window', async () => {
  const page = await sharedScene(import.meta.url, 'ManyFolders', { size: { width: 640, height: 300 } })
  await page.getByRole('button', { name: 'File' }).press('Enter')
  await expect.poll(() => focused(page)).toBe('Move to')
  await page.keyboard.press('ArrowRight')
  await expect.poll(() => focused(page)).toBe('Folder 1')
  await page.keyboard.press('End')
  const last = page.getByRole('menuitem', { name: 'Folder 20' })
  // The item's top must be above y = 272, which leaves at least 28 px of the window for the row.
  await expect.poll(async () => (await last.boundingBox())!.y).toBeLessThan(300 - 28)
})
