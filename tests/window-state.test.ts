import { globSync, rmSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import type { Api } from '../src/shared/bridge.ts'
import { startApp } from './app/start-app.ts'

declare const api: Api

test('what a window keeps is there before the next launch’s first script, and after a reload', async () => {
  const before = await startApp()
  const page = await before.window()
  await page.getByRole('navigation').waitFor()
  await page.evaluate(() => {
    api.keptState.set('view', 'zoom.v1', 1.25)
    api.keptState.set('window', 'app-tabs.v2', 'tabs')
  })
  await page.reload()
  const kept = () => page.evaluate(() => api.keptState.initial)
  expect(await kept()).toMatchObject({ view: { 'zoom.v1': 1.25 }, window: { 'app-tabs.v2': 'tabs' } })
  await before.stop()
  // The ended browser's: the next one writes its own.
  for (const file of globSync(path.join(before.home, '**/DevToolsActivePort'))) rmSync(file)

  const after = await startApp({ home: before.home })
  const next = await after.window()
  await next.getByRole('navigation').waitFor()
  expect(await next.evaluate(() => api.keptState.initial)).toMatchObject({ view: { 'zoom.v1': 1.25 }, window: { 'app-tabs.v2': 'tabs' } })
  expect(await next.evaluate(() => [api.windowType, api.platform])).toEqual(['app', process.platform])
})
