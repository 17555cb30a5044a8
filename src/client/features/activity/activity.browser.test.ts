import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

/** The address, and whether the open row has the focus. */
const stateOf = (page: Page) =>
  page.evaluate(() => {
    const address = JSON.parse(document.querySelector('output')!.textContent) as Record<string, string>
    return { ...address, isOnOpenRow: document.activeElement?.matches('[data-place][aria-expanded=true]') }
  })

test('months of activity are loaded as far as the person scrolls, searched completely, and can be used with the keyboard', async () => {
  const page = await openScene(import.meta.url, 'Screen')
  const rows = page.getByRole('listitem')
  const search = page.getByRole('textbox', { name: 'Search activity' })
  await rows.first().waitFor()
  expect(await rows.count()).toBeLessThan(40)
  expect(await page.evaluate(() => window.activity.asked)).toBeLessThan(8)

  // The first match is several days old. An address that updates late must not undo fast typing.
  await search.pressSequentially('needle', { delay: 0 })
  await page
    .getByRole('button', { name: /^Needle/ })
    .nth(7)
    .waitFor()
  expect(await search.inputValue()).toBe('needle')

  await page.evaluate(() => (window.activity.fails = true))
  await search.fill('nowhere')
  await page.getByText('Couldn’t load your activity. The disk sleeps.').waitFor()
  await page.evaluate(() => (window.activity.fails = false))
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByText('Nothing matches.').waitFor()
  await search.press('Escape')
  await rows.first().waitFor()

  // Past the screen's menu and the card above the list.
  for (const key of ['Tab', 'Tab', 'Tab', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  expect(await stateOf(page)).toEqual({ item: 'r10000000', q: '', isOnOpenRow: true })
  await page.keyboard.press('End')
  await expect.poll(() => stateOf(page)).toEqual({ item: 'r09982722', q: '', isOnOpenRow: true })
  await page.keyboard.press('Escape')
  await expect.poll(() => stateOf(page)).toEqual({ q: '', isOnOpenRow: false })

  // After removing a row, the person can continue with the next.
  const onRow = () => page.evaluate(() => document.activeElement?.textContent)
  for (let row = 0; row < 3; row++) await page.keyboard.press('ArrowUp')
  const next = await onRow()
  for (const key of ['ArrowUp', 'Tab', 'Enter']) await page.keyboard.press(key)
  // The menu only gets the focus once it is open.
  await expect.poll(() => page.evaluate(() => document.activeElement?.closest('[role=menu]') !== null)).toBe(true)
  await page.getByRole('menuitem').last().press('Enter')
  // The list gets the focus once the row is gone. Until then, the row has it.
  await expect.poll(() => page.evaluate(() => document.activeElement?.matches('[data-keyboard-home]'))).toBe(true)
  expect(await page.evaluate(() => window.activity.removed.length)).toBe(1)
  await page.keyboard.press('ArrowDown')
  await expect.poll(onRow).toBe(next)

  // Like from another window.
  await page.evaluate(() => window.activity.clear())
  await page.getByText('shows up here').waitFor()
}, 60_000)
