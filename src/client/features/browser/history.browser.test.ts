import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

type Scene = typeof globalThis & { calls: unknown[]; refuse: (does: boolean) => void }
/** The scene has no site icons. */
const NO_ICONS = /status of 404/
const calls = (page: Page) => page.evaluate(() => (globalThis as Scene).calls.splice(0))

test('visited pages open like links, show their address, and can be deleted', async () => {
  const page = await openScene(import.meta.url, 'VisitedPages', { expectedErrors: NO_ICONS })
  const rows = page.getByRole('list', { name: 'Recent pages' }).getByRole('button')
  const [rail, choir] = [rows.nth(0), rows.nth(1)]
  await rail.click()
  await rail.click({ button: 'middle' })
  await rail.click({ modifiers: ['ControlOrMeta'] })
  await rail.click({ modifiers: ['Shift'] })
  const address = 'https://rail.test/times?from=Bern&to=Chur'
  expect(await calls(page)).toEqual([
    ['open', address],
    ['openPage', address, { behind: true, newTab: true }],
    ['openPage', address, { behind: true, newTab: true }],
    ['openPage', address, { newWindow: true }],
  ])
  await choir.hover()
  await page.getByRole('tooltip').getByText('choir.test/tour/a long way/to/the/lake/and/back/over/the/hills').waitFor()
  await choir.click({ button: 'right' })
  expect(await page.getByRole('menuitem').allTextContents()).toEqual([
    'Open',
    'Open in new tab',
    'Open in new window',
    'Copy link',
    'Remove from history',
  ])
  await page.getByRole('menuitem', { name: 'Remove from history' }).click()
  await expect.poll(() => calls(page)).toEqual([['history.remove', { url: expect.stringContaining('choir.test') }]])

  await page.getByRole('button', { name: 'Page menu' }).click()
  await page.getByRole('menuitem', { exact: true, name: 'History' }).click()
  await page.getByRole('menuitem', { name: 'untitled.test/a page/?q=1' }).click()
  expect(await calls(page)).toEqual([['open', 'https://untitled.test/a%20page/?q=1']])
})

test('the person deletes what they selected, and is told if some of it remains', async () => {
  const page = await openScene(import.meta.url, 'VisitedPages', { expectedErrors: NO_ICONS })
  const open = page.getByRole('button', { name: 'Clear', exact: true })
  await open.click()
  const dialog = page.getByRole('dialog', { name: 'Clear browsing data' })
  await dialog.getByText('1 page on 1 site').waitFor()
  await dialog.getByText('Cookies and site data').click()
  await dialog.getByRole('combobox', { name: 'Time range' }).click()
  await page.getByRole('option', { name: 'All time' }).click()
  await dialog.getByText('1,240 pages on 2 sites').waitFor()
  await page.evaluate(() => (globalThis as Scene).refuse(true))
  await dialog.getByRole('button', { name: 'Clear' }).click()
  await dialog.getByRole('alert').waitFor()
  await page.evaluate(() => (globalThis as Scene).refuse(false))
  await dialog.getByRole('button', { name: 'Try again' }).click()
  await page.getByText('Cleared your history, cookies, and site data.').waitFor()
  await dialog.waitFor({ state: 'detached' })
  expect((await calls(page)).slice(1)).toEqual([
    ['history.clear', {}],
    ['browsingData.clear', { cache: false, siteData: true }],
  ])
  await open.click()
  expect(await dialog.getByRole('checkbox', { name: 'Cookies and site data' }).isChecked()).toBe(false)
  await dialog.getByText('Browsing history').click()
  expect(await dialog.getByRole('button', { name: 'Clear' }).isEnabled()).toBe(false)
})
