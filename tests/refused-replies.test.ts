/*
 * Interrupts replies halfway, once by moving the workspace’s folder away and once by killing the
 * app, and checks what the chat then shows. Both tests take the shared app, give the provider a
 * reply in parts and read the transcript in the active tab. A promise among the parts holds the
 * stream at a known place while the test does its damage.
 */
import { renameSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { say } from './app/chat-app.ts'
import { restartShared, sharedChatApp } from './app/shared-app.ts'

const transcript = (window: Page) => window.locator('[data-app-tab-active] [data-slot=message-scroller-content]')

test('while the workspace’s folder is away, a reply goes on, its call waits, and the chat says for what', async () => {
  const { app, provider, window } = await sharedChatApp()
  const goesOn = Promise.withResolvers<void>()
  const command = { tool: 'bash', input: { activity: 'Counting', explanation: 'Counting', command: 'echo 12' } }
  provider.answer({ parts: ['I look at ', goesOn.promise, 'all of the songs. ', command] }, 'There are twelve.')
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'How many songs?')
  await transcript(window).getByText('I look at').waitFor()
  renameSync(app.workspaceFolder, `${app.workspaceFolder}-away`)
  goesOn.resolve()
  await transcript(window).getByText('I look at all of the songs.').waitFor()
  await transcript(window).getByText('Your Tesselwick folder isn’t where it was. Waiting').waitFor()
  await transcript(window).getByText('Waiting', { exact: true }).waitFor()
  expect(await transcript(window).getByText('Running a command').count()).toBe(0)
  // A call that wrongly went ahead gets time to bring in the second answer. Without the pause, the
  // count of 0 could merely be early.
  await window.waitForTimeout(1000)
  expect(await transcript(window).getByText('There are twelve.').count()).toBe(0)
  renameSync(`${app.workspaceFolder}-away`, app.workspaceFolder)
  await transcript(window).getByText('There are twelve.').waitFor()
})

test('the passage that was being written when the app was killed is there afterwards', async () => {
  const { app, provider, window } = await sharedChatApp()
  const paragraphs = Array.from({ length: 30 }, (_, index) => `Paragraph ${index + 1} tells of the tour.\n\n`)
  // The last part never settles, so the reply is still unfinished when the app dies.
  provider.answer({ parts: [...paragraphs, new Promise(() => {})] })
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Tell me of the tour')
  await transcript(window).getByText('Paragraph 30').waitFor()
  // It is kept every few seconds.
  await window.waitForTimeout(3000)
  process.kill(app.pid, 'SIGKILL')
  const next = await restartShared()
  await expect.poll(() => transcript(next.window).getByText('Paragraph 30').count()).toBe(1)
})
