/*
 * Makes a run of the app end badly and checks what the next run tells the person and puts into a
 * report. A hook loaded through NODE_OPTIONS lets the test run its own code inside the main
 * process. The first app is blocked until its memory runs out; the second, started on the same
 * home, shows the problems and sends one of them to a loopback server, and then dies of an
 * uncaught error.
 */
import { globSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startLoopbackPlatform } from '../main/platform/platform.fixture.ts'
import type { PendingProblem, Report } from '../src/shared/problem-reports/reports.ts'
import { forgetEndedBrowser } from './app/chat-app.ts'
import { startApp, type App } from './app/start-app.ts'

/** Makes the app's main process run code that the test writes into a file. */
const HOOK = `import { readFileSync } from 'node:fs'
import { isMainThread } from 'node:worker_threads'
if (isMainThread) process.on('SIGUSR2', () => (0, eval)(readFileSync(process.env.HOME + '/do.js', 'utf8')))`
/** With so little memory, running out of it only takes a moment. */
const hooked = { NODE_OPTIONS: `--max-old-space-size=500 --import=data:text/javascript,${encodeURIComponent(HOOK)}` }

/** First the watchdog's thread has to notice that the main thread is blocked. Then the memory runs out. */
const HUNG_AND_FULL = `const { existsSync } = process.getBuiltinModule('fs')
while (!existsSync(process.env.HOME + '/data/diagnostics/frozen.json'));
for (const all = []; ; ) all.push(new Array(100_000).fill(Math.random()))`
/**
 * Stands for a problem that was already waiting, so the next start has an old one and a new one to
 * show.
 */
const EARLIER = {
  fingerprint: 'unclean-exit/hang',
  kind: 'hang',
  title: 'It hung',
  details: 'surface: hang',
  count: 1,
  firstAt: 1,
  lastAt: 1,
}

test('the bell offers to report how the previous run crashed, and an uncaught error is recorded', async () => {
  const platform = await startLoopbackPlatform({ '/reports': { body: { id: 'r-1' } } })
  onTestFinished(() => platform.close())
  const environment = { ...hooked, TESSELWICK_PLATFORM_API: platform.url }
  const first = await startApp({ environment })
  const { home } = first
  // A missing file reads as an empty text, so this can be polled before the app has written
  // anything.
  const read = (name: string) => globSync(path.join(home, 'data', name)).map((file) => readFileSync(file, 'utf8'))[0] ?? ''
  const kept = 'diagnostics/pending-problems.json'
  const problems = () => (JSON.parse(read(kept) || '{"problems":[]}') as { problems: PendingProblem[] }).problems
  // The code has to be in the file before the signal goes out, because the handler reads it as
  // soon as the signal arrives.
  const run = (app: App, code: string) => {
    writeFileSync(path.join(home, 'do.js'), code)
    process.kill(app.pid, 'SIGUSR2')
  }
  // Once the log mentions the graphics, the app is being monitored.
  await expect.poll(() => read('logs/main.log'), { timeout: 30_000 }).toContain('Graphics: ')
  run(first, HUNG_AND_FULL)
  await first.ended
  // Written between the two runs, when no app can overwrite it. The second start adds the crash
  // behind it, which is why the bell counts 2 and the crash is at index 1.
  writeFileSync(path.join(home, 'data', kept), JSON.stringify({ problems: [EARLIER] }))
  forgetEndedBrowser(home)

  const app = await startApp({ home, environment })
  const window = await app.window()
  await window.getByRole('button', { name: 'Notifications, 2 new' }).click()
  expect(problems()[1].details).toMatch(/ended: crashed \(1 crash dump kept on this .*\)\nfrozenSince: .*\nfatalError: .*out of memory/)
  const rows = window.getByRole('dialog', { name: 'Notifications' })
  await rows.getByText('Tesselwick quit unexpectedly').first().waitFor()
  await rows.getByRole('button', { name: 'Dismiss “Tesselwick didn’t close properly”' }).first().click()
  await expect.poll(problems).toHaveLength(1)
  await rows.getByRole('button', { name: 'Send a report' }).first().click()
  const dialog = window.getByRole('dialog')
  await dialog.getByText('No chats are included.').waitFor()
  await dialog.getByRole('button', { name: 'Show details' }).click()
  const shown = await dialog.getByRole('region', { name: 'Details' }).textContent()
  await dialog.getByRole('button', { name: 'Send', exact: true }).click()
  await expect.poll(problems).toEqual([])
  // The report is exactly what the person saw, byte for byte.
  expect(platform.asked('/reports').map(({ body }) => (JSON.parse(body) as Report).details)).toEqual([shown])
  expect(shown).not.toContain(home)

  // Thrown from a timer, the error has no caller that could catch it.
  run(app, 'setTimeout(() => { throw new TypeError("No such thing") })')
  expect(await app.ended).toBe(1)
  // After an orderly end no session file is left, as leaving.test.ts checks. Here it must still be
  // there and name this process.
  expect([read('crash-record.json'), read('diagnostics/session.json')]).toEqual([
    expect.stringContaining('No such thing'),
    expect.stringContaining(String(app.pid)),
  ])
})
