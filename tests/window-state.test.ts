import { globSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { writeChat } from '@tesselwick/workspace/lib/chat-list/written-chats.fixture.ts'
import { expect, test } from 'vitest'
import type { Api } from '../src/shared/bridge.ts'
import type { Page } from 'playwright-core'
import { connectProvider, restart, say, sizedWindow, startChatApp } from './app/chat-app.ts'
import { startApp } from './app/start-app.ts'
import { turnsOfDays } from './app/turns-of-days.ts'

declare const api: Api

test('what a window keeps is there before the next launch’s first script, and after a reload', async () => {
  const before = await startApp()
  const page = await before.window()
  await page.getByRole('navigation').waitFor()
  await page.evaluate(() => {
    api.keptState.set('view', 'zoom.v1', 1.25)
    api.keptState.set('window', 'name', 'first')
  })
  await page.reload()
  const kept = () => page.evaluate(() => api.keptState.initial)
  expect(await kept()).toMatchObject({ view: { 'zoom.v1': 1.25 }, window: { name: 'first' } })
  await before.stop()
  // The ended browser's: the next one writes its own.
  for (const file of globSync(path.join(before.home, '**/DevToolsActivePort'))) rmSync(file)

  const after = await startApp({ home: before.home })
  const next = await after.window()
  await next.getByRole('navigation').waitFor()
  expect(await next.evaluate(() => api.keptState.initial)).toMatchObject({ view: { 'zoom.v1': 1.25 }, window: { name: 'first' } })
  expect(await next.evaluate(() => [api.windowType, api.platform])).toEqual(['app', process.platform])
})

test('a chat stands where its reader left it, also after a restart, and at its end where they had read on', async () => {
  const { app, provider, window } = await startChatApp()
  await connectProvider(window, provider)
  provider.answer(Array.from({ length: 60 }, (_, verse) => `Verse ${verse}.`).join('\n\n'))
  await say(window, 'Write a long song')
  const topOf = async (page: Page, words: string) => Math.round((await page.getByText(words, { exact: true }).boundingBox())?.y ?? -1)
  await expect.poll(() => topOf(window, 'Verse 59.')).toBeGreaterThan(0)
  const { y } = (await window.getByText('Verse 59.').boundingBox())!
  await window.mouse.move(700, 300)
  await expect
    .poll(async () => {
      await window.mouse.wheel(0, -300)
      return topOf(window, 'Verse 59.')
    })
    .toBeGreaterThan(y + 600)
  await window.waitForTimeout(500)
  const left = await topOf(window, 'Verse 30.')

  const again = await restart(app)
  await again.window.getByText('Verse 30.').waitFor()
  await expect.poll(() => topOf(again.window, 'Verse 30.')).toBe(left)
  await again.window.getByRole('button', { name: 'Go to the end' }).click()
  await expect.poll(() => topOf(again.window, 'Verse 59.')).toBe(Math.round(y))
  const last = await restart(again.app)
  await last.window.getByText('Verse 59.').waitFor()
  await expect.poll(() => topOf(last.window, 'Verse 59.')).toBe(Math.round(y))
}, 120_000)

test('a reader far up in a long chat is there again after a restart', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'home-'))
  writeChat(path.join(home, 'Workspace/.tesselwick/chats'), 'tour', turnsOfDays('A long tour', 200))
  const app = await startApp({ home, environment: { SKIP_ONBOARDING: 'true' } })
  const window = await sizedWindow(app)
  await window.getByRole('complementary', { name: 'Inbox' }).getByRole('button', { name: 'A long tour' }).click()
  await window.getByText('That is all for day 200.').waitFor()
  await window.keyboard.press('Control+f')
  await window.getByRole('textbox', { name: 'Find in this chat' }).waitFor()
  await window.keyboard.type('all for day 40.')
  await window.getByRole('search').getByText('1 further up').waitFor()
  await window.keyboard.press('Enter')
  await window.getByRole('search').getByText('1 of 1', { exact: true }).waitFor()
  await window.keyboard.press('Escape')
  await window.waitForTimeout(500)
  const topOf = async (page: Page) => Math.round((await page.getByText('That is all for day 40.').boundingBox())?.y ?? -1)
  const left = await topOf(window)
  expect(left).toBeGreaterThan(0)

  const next = (await restart(app)).window
  await next.getByText('That is all for day 40.').waitFor()
  await expect.poll(() => topOf(next)).toBe(left)
}, 120_000)
