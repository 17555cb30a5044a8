import { globSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { startApp } from './app/start-app.ts'

test('a second start brings the running app forward and ends; once that has ended, the next start opens the app', async () => {
  const first = await startApp()
  await first.window()
  const second = await startApp({ home: first.home })
  expect(await second.ended).toBe(0)
  expect(second.said()).toContain('already running')
  expect(await (await first.window()).title()).toBe('Tesselwick')
  await first.stop()
  // The ended browser's address, which the test would attach to.
  for (const file of globSync(path.join(first.home, '**/DevToolsActivePort'))) rmSync(file)
  const third = await startApp({ home: first.home })
  await third.window()
  expect(third.said()).not.toContain('already running')
}, 60_000)

test.runIf(process.platform !== 'win32')('what the app keeps for a person is for that person alone', async () => {
  // A home in which nothing has been laid out for the app.
  const home = mkdtempSync(path.join(tmpdir(), 'home-'))
  const app = await startApp({ home })
  await app.window()
  expect(statSync(path.join(app.home, 'data')).mode & 0o777).toBe(0o700)
})

test('a run that is pinned to another workspace opens beside the one that runs', async () => {
  const own = await startApp()
  await own.window()
  const beside = await startApp({ home: own.home, environment: { TESSELWICK_WORKSPACE: path.join(own.home, 'Other') } })
  const log = () => readFileSync(path.join(own.home, 'data/logs/main.log'), 'utf8')
  await expect.poll(() => log().match(/ready-to-show/g)?.length, { timeout: 30_000 }).toBe(2)
  expect(beside.said()).not.toContain('already running')
}, 60_000)
