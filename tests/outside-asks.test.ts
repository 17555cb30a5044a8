import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { connectProvider, restart, startChatApp } from './app/chat-app.ts'
import { startApp } from './app/start-app.ts'

test('links from outside come up in the window that runs, which stands there again tomorrow with its way back', async () => {
  const { app, provider, window } = await startChatApp()
  await connectProvider(window, provider)
  const words = async (of: Page) => of.getByRole('textbox', { name: 'New chat' }).textContent()
  const follow = async (link: string) => (await startApp({ home: app.home, arguments: [link] })).ended
  expect(await follow('tesselwick://new?text=Pack%20for%20Ghent')).toBe(0)
  await expect.poll(() => words(window)).toBe('Pack for Ghent')
  await follow('tesselwick://nonsense/x')
  await window.getByText('It may be for a newer version of Tesselwick.').waitFor()
  await follow('tesselwick://screen/debug')
  await window.getByText('This version of Tesselwick doesn’t show what it names.').waitFor()

  const next = (await restart(app)).window
  await expect.poll(() => words(next)).toBe('Pack for Ghent')
  await next.keyboard.press('Alt+ArrowLeft')
  await expect.poll(() => words(next)).toBe('')
}, 90_000)
