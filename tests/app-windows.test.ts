/*
 * Runs the whole app twice over one home to check that windows and their state survive a restart,
 * then checks that the app's life is tied to its last window. Both tests open the second window
 * from the first with a chord and address windows by their order of opening.
 */
import { globSync, rmSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import type { Api } from '../src/shared/bridge.ts'
import { startApp } from './app/start-app.ts'

/**
 * Exists only in the windows, so it can be used only inside functions given to `evaluate`.
 */
declare const api: Api

test('a chord opens another window, and the next launch brings both back with their own state', async () => {
  const before = await startApp()
  const first = await before.window()
  await first.getByRole('navigation').waitFor()
  await first.keyboard.press('Control+n')
  const second = await before.window(1)
  await second.getByRole('navigation').waitFor()
  for (const [page, name] of [
    [first, 'first'],
    [second, 'second'],
  ] as const)
    // prettier-ignore
    await page.evaluate((value) => api.keptState.set('window', 'name', value), name)
  // Stopping earlier could lose a name that hasn't reached the other window yet.
  await expect.poll(() => first.evaluate(() => api.keptState.otherWindows('name'))).toEqual(['second'])
  await before.stop()
  // The ended browser's: the next one writes its own.
  for (const file of globSync(path.join(before.home, '**/DevToolsActivePort'))) rmSync(file)

  const after = await startApp({ home: before.home })
  const names = await Promise.all(
    [0, 1].map(async (index) => {
      const page = await after.window(index)
      await page.getByRole('navigation').waitFor()
      return page.evaluate(() => api.keptState.initial.window?.name)
    }),
  )
  // Sets, because the windows may come back in either order. Two windows with the same name would
  // still fail.
  expect(new Set(names)).toEqual(new Set(['first', 'second']))
})

test('the app ends when its last window is closed, and not before', async () => {
  const app = await startApp()
  const first = await app.window()
  await first.getByRole('navigation', { name: 'Places' }).waitFor()
  await first.keyboard.press('Control+n')
  const second = await app.window(1)
  await second.getByRole('navigation', { name: 'Places' }).waitFor()
  // With `runBeforeUnload`, `close` doesn't wait for the page to be gone, hence the poll.
  await first.close({ runBeforeUnload: true })
  await expect.poll(() => first.isClosed()).toBe(true)
  await second.keyboard.press('Control+t')
  await second.getByRole('tab', { name: 'New tab', selected: true }).waitFor()
  await second.close({ runBeforeUnload: true })
  // Nothing has stopped the app here, and an end by a signal would give null.
  expect(await app.ended).toBe(0)
})
