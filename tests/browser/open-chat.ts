import type { Page } from 'playwright-core'
import { openScene, type SceneOptions } from './open-scene.ts'

/** The scenes of this test contain the chats. */
const SCREEN_TEST = new URL('../../src/client/features/chat/chat-screen/chat-screen.browser.test.ts', import.meta.url).href

/** Opens a short chat or another scene, with the focus in its reply box. */
export async function openChat(scene = 'Chat', options: SceneOptions = {}) {
  const page = await openScene(SCREEN_TEST, scene, options)
  const box = page.getByRole('textbox', { name: 'Reply' })
  await page.locator('[data-slot=message-bubble]').last().waitFor()
  await box.click()
  const send = async (words: string) => {
    await box.fill(words)
    await page.keyboard.press('Enter')
  }
  const bubbles = (words: string) => page.locator('[data-slot=message-bubble]').getByText(words, { exact: true })
  return { box, bubbles, page, send, toasts: page.locator('[data-sonner-toast]') }
}

/** The messages that have reached the main process. */
export const sent = (page: Page) => page.evaluate(() => window.main.creates.map(({ prompt }) => prompt))

/** Answers a card. A number counts once nothing else is typed for 600 ms. */
export async function answerByNumber(page: Page, number: string): Promise<void> {
  await page.keyboard.press(number)
  await page.waitForTimeout(700)
}
