/*
 * Checks what windows keep over a reload and a restart, and when the app itself ends. Each test
 * leaves something behind, such as a stored value or a scroll position, then restarts the shared
 * app and compares. After `restartShared` the earlier pages are gone, so the tests go on with the
 * windows it returns. Scroll positions are compared as rounded distances of a known text from the
 * window's top.
 */
import path from 'node:path'
import { writeChat } from '@tesselwick/workspace/lib/chat-list/written-chats.fixture.ts'
import { expect, test } from 'vitest'
import type { Api } from '../src/shared/bridge.ts'
import type { Page } from 'playwright-core'
import { say } from './app/chat-app.ts'
import { restartShared, sharedApp, sharedChatApp } from './app/shared-app.ts'
import { turnsOfDays } from './app/turns-of-days.ts'

/**
 * Exists in the app's pages, not in the test's process, so it can only be used inside `evaluate`.
 */
declare const api: Api

test('a window’s stored state is there before its first script after a reload, and when the next launch restores it', async () => {
  const { app, window: first } = await sharedApp()
  await first.keyboard.press('Control+n')
  const second = await app.window(1)
  await second.getByRole('navigation').waitFor()
  // Set in the first window only, yet expected in both after the restart. The name under 'window'
  // differs for each of them.
  await first.evaluate(() => api.keptState.set('view', 'mark', 1.25))
  for (const [page, name] of [
    [first, 'first'],
    [second, 'second'],
  ] as const)
    // prettier-ignore
    await page.evaluate((value) => api.keptState.set('window', 'name', value), name)
  await expect.poll(() => first.evaluate(() => api.keptState.otherWindows('name'))).toEqual(['second'])
  const kept = (page: Page) => page.evaluate(() => api.keptState.initial)
  await first.reload()
  expect(await kept(first)).toMatchObject({ view: { mark: 1.25 }, window: { name: 'first' } })

  const { app: next } = await restartShared()
  const names = await Promise.all(
    [0, 1].map(async (index) => {
      const page = await next.window(index)
      await page.getByRole('navigation').waitFor()
      expect(await page.evaluate(() => [api.windowType, api.platform])).toEqual(['app', process.platform])
      const { view, window } = await kept(page)
      expect(view).toMatchObject({ mark: 1.25 })
      return window?.name
    }),
  )
  // The windows may come back in either order, so the names are compared as sets. If both had the
  // same name, the set would have one member and the test would fail.
  expect(new Set(names)).toEqual(new Set(['first', 'second']))
})

test('a chat is restored at the reader’s position, even after a restart, and at its end if they had read everything', async () => {
  const { provider, window } = await sharedChatApp()
  provider.answer(Array.from({ length: 60 }, (_, verse) => `Verse ${verse}.`).join('\n\n'))
  await say(window, 'Write a long song')
  // A text without a box gives -1, which can't pass for a place inside the window.
  const topOf = async (page: Page, words: string) => Math.round((await page.getByText(words, { exact: true }).boundingBox())?.y ?? -1)
  await expect.poll(() => topOf(window, 'Verse 59.')).toBeGreaterThan(0)
  // Measured while the chat is at its end. Both later comparisons with `y` expect exactly this
  // place again.
  const { y } = (await window.getByText('Verse 59.').boundingBox())!
  await window.mouse.move(700, 300)
  await expect
    .poll(async () => {
      // Every poll turns the wheel again, until the last verse is more than 600 pixels below where
      // it was.
      await window.mouse.wheel(0, -300)
      return topOf(window, 'Verse 59.')
    })
    .toBeGreaterThan(y + 600)
  await window.waitForTimeout(500)
  const left = await topOf(window, 'Verse 30.')

  const again = await restartShared()
  await again.window.getByText('Verse 30.').waitFor()
  await expect.poll(() => topOf(again.window, 'Verse 30.')).toBe(left)
  await again.window.getByRole('button', { name: 'Go to the end' }).click()
  await expect.poll(() => topOf(again.window, 'Verse 59.')).toBe(Math.round(y))
  const last = await restartShared()
  await last.window.getByText('Verse 59.').waitFor()
  await expect.poll(() => topOf(last.window, 'Verse 59.')).toBe(Math.round(y))
})

test('a reader far up in a long chat is there again after a restart', async () => {
  const { app, window } = await sharedApp()
  // The chat is written straight into the app's workspace folder, which saves sending 200 days of
  // messages.
  writeChat(path.join(app.workspaceFolder, '.tesselwick/chats'), 'tour', turnsOfDays('A long tour', 200))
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
  // Without this, a text that isn't visible would give -1 both before and after, and the
  // comparison below would pass.
  expect(left).toBeGreaterThan(0)

  const next = (await restartShared()).window
  await next.getByText('That is all for day 40.').waitFor()
  await expect.poll(() => topOf(next)).toBe(left)
})

test('the app ends when its last window is closed, and not before', async () => {
  const { app, window: first } = await sharedApp()
  await first.keyboard.press('Control+n')
  const second = await app.window(1)
  await second.getByRole('navigation', { name: 'Places' }).waitFor()
  // With this option `close` doesn't wait until the page is closed, hence the poll.
  await first.close({ runBeforeUnload: true })
  await expect.poll(() => first.isClosed()).toBe(true)
  // The remaining window still has to answer a key, which shows that the app is running.
  await second.keyboard.press('Control+t')
  await second.getByRole('tab', { name: 'New tab', selected: true }).waitFor()
  await second.close({ runBeforeUnload: true })
  expect(await app.ended).toBe(0)
})
