import { execFileSync } from 'node:child_process'
import { globSync, readFileSync, statSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { locateBrowser } from '@tesselwick/desktop/chromium/locate.ts'
import { expect, onTestFinished, test } from 'vitest'
import { restartShared, sharedApp } from './app/shared-app.ts'
import { startApp, type App } from './app/start-app.ts'

const browserOf = (app: App) =>
  Number(execFileSync('pgrep', ['-o', '-P', String(app.pid), '-f', 'remote-debugging-pipe'], { encoding: 'utf8' }))
/** How many windows the app has shown so far, according to its log. */
const windowsThatCame = (app: App) => {
  const logged = globSync(path.join(app.home, 'data/logs/*.log')).map((file) => readFileSync(file, 'utf8'))
  return logged.join('').split('ready-to-show').length - 1
}
const isRunning = (pid: number) => {
  try {
    return process.kill(pid, 0)
  } catch {
    return false // The process has ended.
  }
}

test('the window offers the places, and opens the one that is clicked', async () => {
  const { window } = await sharedApp()
  const places = window.getByRole('navigation', { name: 'Places' }).getByRole('button')
  // The buttons at the bottom of the rail, for feedback and Settings, only have icons.
  await expect.poll(() => places.allTextContents()).toEqual(['Chat', 'Files', 'Browser', 'Apps', '', ''])
  await window.keyboard.press('Control+t')
  const up = () => window.getByRole('tab', { selected: true }).getAttribute('aria-label')
  await expect.poll(up).toBe('New tab')
  await places.first().click()
  await expect.poll(up).toBe('Chats')
})

test('a second start brings the running app to the front and ends, and once that has ended, the next start opens the app', async () => {
  const { app, window } = await sharedApp()
  const second = await startApp({ home: app.home, arguments: ['notes.md'] })
  expect(await second.ended).toBe(0)
  expect(second.said()).toContain('already running')
  await expect.poll(() => window.title()).toBe('Chats')
  const { app: third } = await restartShared()
  expect(third.said()).not.toContain('already running')
})

test('a run pinned to another workspace opens next to the running one', async () => {
  const { app } = await sharedApp()
  await expect.poll(() => windowsThatCame(app)).toBeGreaterThan(0)
  const before = windowsThatCame(app)
  const beside = await startApp({ home: app.home, environment: { TESSELWICK_WORKSPACE: path.join(app.home, 'Other') } })
  await expect.poll(() => windowsThatCame(app), { timeout: 30_000 }).toBe(before + 1)
  expect(beside.said()).not.toContain('already running')
})

test('a window that loses its connection reloads, but not twice within a minute', async () => {
  const { window } = await sharedApp()
  await window.addInitScript(() => {
    const Real = WebSocket
    Object.assign(globalThis, {
      WebSocket: class extends Real {
        constructor(address: string) {
          super(address)
          Object.assign(globalThis, { port: this })
        }
      },
    })
  })
  await window.reload()
  // The page is briefly unavailable while it reloads.
  const loadedAt = () => window.evaluate(() => performance.timeOrigin).catch(() => 0)
  const close = () => window.evaluate(() => (globalThis as unknown as { port: WebSocket }).port.close())
  const first = await loadedAt()
  await window.getByRole('navigation').waitFor()
  await close()
  await expect.poll(loadedAt).toBeGreaterThan(first)
  await window.getByRole('navigation').waitFor()
  const second = await loadedAt()
  const told = window.waitForEvent('console', (message) => message.text().includes('closed again within a minute'))
  await close()
  await told
  expect(await loadedAt()).toBe(second)
  // The person decides when it reloads.
  await window.getByRole('button', { name: 'Reload' }).click()
  await expect.poll(loadedAt).toBeGreaterThan(second)
  await window.getByRole('tab', { selected: true }).waitFor()
})

test('if the browser is killed the window comes back, and the second time the app ends with an explanation', async () => {
  const app = await startApp()
  await app.window()
  await expect.poll(() => windowsThatCame(app)).toBe(1)
  process.kill(browserOf(app), 'SIGKILL')
  await expect.poll(() => windowsThatCame(app), { timeout: 30_000 }).toBe(2)
  process.kill(browserOf(app), 'SIGKILL')
  expect(await app.ended).toBe(1)
  expect(app.said()).toContain('so Tesselwick ends too.')
})

test('when the app is killed its browser ends', async () => {
  const { app } = await sharedApp()
  const browser = browserOf(app)
  process.kill(app.pid, 'SIGKILL')
  await app.ended
  await expect.poll(() => isRunning(browser), { timeout: 5000 }).toBe(false)
})

test('without a browser, the app says in one sentence what it needs', async () => {
  const app = await startApp({ environment: { TESSELWICK_BROWSER: '/nowhere/browser' } })
  expect(await app.ended).toBe(1)
  expect(app.said().trim().split('\n').at(-1)).toBe('The chosen browser /nowhere/browser cannot be run.')
})

test('with a browser without isolated apps the window still opens, and one sentence says what is missing', async () => {
  // The home contains nothing for the app yet.
  const home = await mkdtemp(path.join(tmpdir(), 'tesselwick-home-'))
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }))
  const older = path.join(home, 'older-browser')
  const withoutFeatures = `for one; do case "$one" in --enable-features=*) ;; *) set -- "$@" "$one" ;; esac; shift; done`
  await writeFile(older, `#!/bin/sh\n${withoutFeatures}\nexec '${locateBrowser(undefined)}' "$@"\n`, { mode: 0o755 })
  const app = await startApp({ home, environment: { TESSELWICK_BROWSER: older } })
  await expect.poll(() => windowsThatCame(app), { timeout: 30_000 }).toBe(1)
  expect(app.said().match(/^Page tabs are off: they need .+\.$/gm)).toHaveLength(1)
  // Only the person can read what the app stores for them.
  expect(statSync(path.join(home, 'data')).mode & 0o777).toBe(0o700)
})
