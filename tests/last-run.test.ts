import { globSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startLoopbackPlatform } from '../main/platform/platform.fixture.ts'
import type { PendingProblem, Report } from '../src/shared/problem-reports/reports.ts'
import { startApp } from './app/start-app.ts'

/** Has the app's main process run what the test writes into a file, as nothing in the app does. */
const HOOK = `import { readFileSync } from 'node:fs'
import { isMainThread } from 'node:worker_threads'
if (isMainThread) process.on('SIGUSR2', () => (0, eval)(readFileSync(process.env.HOME + '/do.js', 'utf8')))`
/** With so little memory, running out of it takes a moment. */
const hooked = { NODE_OPTIONS: `--max-old-space-size=500 --import=data:text/javascript,${encodeURIComponent(HOOK)}` }

test('a run that was killed, threw, ran out of memory or hung is told at the next start, once, and the bell offers to report it', async () => {
  const platform = await startLoopbackPlatform({ '/reports': { body: { id: 'r-1' } } })
  onTestFinished(() => platform.close())
  const environment = { ...hooked, TESSELWICK_PLATFORM_API: platform.url }
  let app = await startApp({ environment })
  const { home } = app
  const read = (name: string) => globSync(path.join(home, 'data', name)).map((file) => readFileSync(file, 'utf8'))[0] ?? ''
  const problems = () =>
    (JSON.parse(read('diagnostics/pending-problems.json') || '{"problems":[]}') as { problems: PendingProblem[] }).problems
  const kill = () => process.kill(app.pid, 'SIGKILL')
  const run = (code: string) => {
    writeFileSync(path.join(home, 'do.js'), code)
    process.kill(app.pid, 'SIGUSR2')
  }
  /** The watches stand, and what the run before left has been read, once the log tells of the graphics. */
  let starts = 0
  async function watched() {
    starts++
    await expect.poll(() => read('logs/main.log').match(/Graphics: /g)?.length, { timeout: 30_000 }).toBe(starts)
  }
  async function next() {
    await app.ended
    // The ended browser's address, which the test would attach to.
    for (const file of globSync(path.join(home, '**/DevToolsActivePort'))) rmSync(file)
    app = await startApp({ home, environment })
    await watched()
    return problems().map(({ count, kind, title }) => `${kind} ${count}: ${title}`)
  }

  await watched()
  kill()
  const told = ["hang 1: Tesselwick didn't close properly"]
  expect(await next()).toEqual(told)

  run('setTimeout(() => { throw new TypeError("No such thing") })')
  told.push('crash 1: TypeError: No such thing')
  expect(await next()).toEqual(told)

  run('for (const all = []; ; ) all.push(new Array(100_000).fill(Math.random()))')
  told.push('crash 1: Tesselwick quit unexpectedly')
  expect(await next()).toEqual(told)
  expect(problems()[2].details).toMatch(/ended: crashed \(1 crash dump kept on this .*\)\n(frozenSince: .*\n)?fatalError: .*out of memory/)

  run('for (;;);')
  await expect.poll(() => read('diagnostics/frozen.json'), { timeout: 20_000 }).toContain('"frozenMs"')
  kill()
  told.push('hang 1: Tesselwick stopped responding')
  expect(await next()).toEqual(told)

  const window = await app.window()
  await window.getByRole('button', { name: 'Notifications, 4 new' }).click()
  const rows = window.getByRole('dialog', { name: 'Notifications' })
  await rows.getByText('Tesselwick quit unexpectedly').first().waitFor()
  await rows.getByRole('button', { name: 'Dismiss “Tesselwick quit unexpectedly”' }).first().click()
  await expect.poll(problems).toHaveLength(3)
  await rows.getByRole('button', { name: 'Send a report' }).first().click()
  const dialog = window.getByRole('dialog')
  await dialog.getByText('No chats are included.').waitFor()
  await dialog.getByRole('button', { name: 'Show details' }).click()
  const shown = await dialog.getByRole('region', { name: 'Details' }).textContent()
  await dialog.getByRole('button', { name: 'Send', exact: true }).click()
  await expect.poll(problems).toHaveLength(2)
  // What the person saw is what went, byte for byte.
  expect(platform.asked('/reports').map(({ body }) => (JSON.parse(body) as Report).details)).toEqual([shown])
  expect(shown).not.toContain(home)
  await app.stop()
  expect([read('diagnostics/session.json'), read('diagnostics/ended-session.json'), read('crash-record.json')]).toEqual(['', '', ''])
}, 120_000)
