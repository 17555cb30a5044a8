import type { Page } from 'playwright-core'
import { openScene, type SceneOptions } from '../../../../../tests/browser/open-scene.ts'

/** One of the chats of `chat-screen.scenes.tsx`, with the keyboard in its reply box. */
export async function openChat(scene = 'Chat', options: SceneOptions = {}) {
  const page = await openScene(import.meta.url, scene, { file: './chat-screen.scenes.tsx', ...options })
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

/** The words that have reached the main process. */
export const sent = (page: Page) => page.evaluate(() => window.main.creates.map(({ prompt }) => prompt))
