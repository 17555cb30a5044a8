import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

const widthOf = async (part: Locator) => Math.round((await part.boundingBox())?.width ?? 0)
const partsOf = (page: Page) => ({
  chat: page.getByRole('main'),
  inbox: page.getByRole('separator', { name: 'Resize the inbox' }),
  pane: page.getByRole('complementary', { name: 'Tabs beside the chat' }),
})

async function drag(page: Page, part: Locator, by: number) {
  const { height, width, x, y } = (await part.boundingBox())!
  const [left, top] = [x + width / 2, y + height / 2]
  await page.mouse.move(left, top)
  await page.mouse.down()
  await page.mouse.move(left + by / 2, top)
  await page.mouse.move(left + by, top)
  await page.mouse.up()
}

test('the inbox keeps the width to which it is dragged, has a maximum, and closes if it is dragged too narrow', async () => {
  const page = await openScene(import.meta.url, 'Columns', { size: { width: 1200, height: 600 } })
  const { chat, inbox } = partsOf(page)
  const room = () => widthOf(chat)
  expect(await room()).toBe(1200 - 296)
  await drag(page, inbox, 40)
  expect(await room()).toBe(1200 - 336)
  await drag(page, inbox, 400)
  expect(await room()).toBe(1200 - 416)
  await inbox.press('ArrowLeft')
  expect(await room()).toBe(1200 - 400)
  await inbox.press('ArrowRight')
  await drag(page, inbox, -300)
  await expect.poll(room).toBe(1200)
  await page.getByRole('button', { name: 'Inbox' }).click()
  await expect.poll(room).toBe(1200 - 416)
})

test('a chat’s tabs open beside it with their share of the width, leave the chat its width as the window grows, and fill a narrow window', async () => {
  const page = await openScene(import.meta.url, 'Columns', { size: { width: 1296, height: 600 } })
  const { chat, pane } = partsOf(page)
  await page.getByRole('button', { name: 'Show tabs' }).click()
  await pane.getByRole('tab', { name: 'New tab' }).waitFor()
  await expect.poll(() => widthOf(chat)).toBe(500)
  expect(await widthOf(pane)).toBe(500)

  const tabs = pane.getByRole('tab')
  for (const [choice, count] of [
    ['New tab', 2],
    ['Close other tabs', 1],
  ] as const) {
    await tabs.first().click({ button: 'right' })
    await page.getByRole('menuitem', { name: choice }).click()
    await expect.poll(() => tabs.count()).toBe(count)
  }

  await page.setViewportSize({ width: 1396, height: 600 })
  await expect.poll(() => widthOf(pane)).toBe(600)
  expect(await widthOf(chat)).toBe(500)
  await page.setViewportSize({ width: 1000, height: 600 })
  await expect.poll(() => widthOf(pane)).toBe(300)

  const edge = page.getByRole('separator', { name: 'Resize the tabs' })
  await drag(page, edge, -20)
  await expect.poll(() => widthOf(pane)).toBe(320)
  await edge.press('ArrowLeft')
  await expect.poll(() => widthOf(pane)).toBe(336)
  for (const key of ['ArrowRight', 'ArrowRight', 'ArrowRight']) await edge.press(key)
  await expect.poll(() => widthOf(pane)).toBe(300)
  await page.setViewportSize({ width: 900, height: 600 })
  await expect.poll(() => widthOf(pane)).toBe(604)
  await page.getByRole('button', { name: 'Hide tabs' }).click()
  await expect.poll(() => widthOf(chat)).toBe(604)
  const leaves = [() => page.getByRole('button', { name: 'Back to chat' }).click(), () => tabs.first().press('Escape')]
  for (const leave of leaves) {
    await page.getByRole('button', { name: 'Show tabs' }).click()
    await expect.poll(() => widthOf(pane)).toBe(604)
    await leave()
    await expect.poll(() => widthOf(chat)).toBe(604)
  }
  await page.getByRole('button', { name: 'Show tabs' }).click()
  await expect.poll(() => widthOf(pane)).toBe(604)
  await page.setViewportSize({ width: 1296, height: 600 })
  await expect.poll(() => page.getByRole('button', { name: 'Back to chat' }).count()).toBe(0)
  await expect.poll(() => page.getByRole('button', { name: 'Hide tabs' }).count()).toBe(1)
  await page.getByRole('button', { name: 'Hide tabs' }).click()
  await expect.poll(() => widthOf(chat)).toBe(1000)
})

test('the inbox above a narrow chat has the focus while it is open, and closes with Escape, a click or a change of focus', async () => {
  const page = await openScene(import.meta.url, 'Narrow', { size: { width: 640, height: 480 } })
  const reply = page.getByRole('textbox', { name: 'Reply' })
  const holder = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent)
  const isOut = () => page.getByRole('complementary', { name: 'Inbox', includeHidden: true }).evaluate((inbox) => !inbox.closest('[inert]'))
  await reply.fill('Half a thought')
  const leaves = [() => page.keyboard.press('Escape'), () => page.mouse.click(600, 400), () => reply.focus()]
  for (const leave of leaves) {
    await reply.press('F2')
    await expect.poll(holder).toBe('Spring tour')
    await page.keyboard.type('xyz')
    expect(await isOut()).toBe(true)
    await leave()
    await expect.poll(isOut).toBe(false)
    await expect.poll(holder).toBe('Reply')
  }
  expect(await reply.inputValue()).toBe('Half a thought')
})
