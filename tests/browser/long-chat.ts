// Opens a chat with 240 turns in a browser, and moves through it like a reader does.
import type { Page } from 'playwright-core'
import { openScene } from './open-scene.ts'

/** The scenes of this test contain the chats. */
const SCREEN_TEST = new URL('../../src/client/features/chat/chat-screen/chat-screen.browser.test.ts', import.meta.url).href

export async function openLongChat(scene = 'LongChat', open = openScene) {
  const page = await open(SCREEN_TEST, scene, { isNameRead: true })
  await page.getByText('Answer 239.').waitFor()
  await page.getByRole('textbox', { name: 'Reply' }).click()
  return { page, row: page.getByRole('search'), viewport: page.getByRole('region', { name: 'Messages' }) }
}

export async function find(page: Page, words: string, found: string) {
  const row = page.getByRole('search')
  await page.keyboard.press('Control+f')
  await row.waitFor()
  await page.keyboard.press('Control+a')
  await page.keyboard.type(words)
  await row.getByText(found).waitFor()
}

export async function step(page: Page, key: string, found: string) {
  await page.keyboard.press(key)
  await page.getByRole('search').getByText(found, { exact: true }).waitFor()
}

/** Loads every turn, and scrolls to one of them. */
export async function goTo(page: Page, turn: number) {
  await find(page, 'answer 0.', '1 further up')
  await step(page, 'Enter', '1 of 1')
  if (turn) {
    await find(page, `answer ${turn}.`, '1 further down')
    await step(page, 'Enter', '1 of 1')
  }
  await page.waitForTimeout(300)
}

export const topOf = async (page: Page, words: string) => (await page.getByText(words).boundingBox())?.y
