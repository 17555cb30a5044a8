// How quickly `npm start` starts the browser if nothing has changed since the last time, compared with the built app alone.
import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { MAIN_FILE } from '../../build/build-app.ts'
import { furnishHome } from '../app/persons-home.ts'
import { measure } from './measure.ts'

const home = mkdtempSync(path.join(tmpdir(), 'tesselwick-bench-'))
const session = furnishHome(home)
const workspace = path.join(home, 'Workspace')
mkdirSync(workspace)
const started = path.join(home, 'started')
// This browser draws nothing, so the app ends by itself.
const browser = path.join(home, 'browser')
// The stamp is in nanoseconds since the epoch. The mode makes the script executable, which it must
// be to stand in for a browser.
writeFileSync(browser, `#!/bin/sh\ndate +%s%N >'${started}'\nexit 1\n`, { mode: 0o755 })

async function untilBrowser(program: string, args: string[]): Promise<number> {
  // A stamp left by the previous run would pass the check below and give a time before this start.
  rmSync(started, { force: true })
  // Milliseconds since the epoch with their fraction, because the other end of the span comes from
  // another process.
  const begun = performance.timeOrigin + performance.now()
  const child = spawn(program, args, {
    cwd: path.resolve(import.meta.dirname, '../..'),
    stdio: 'ignore',
    env: {
      ...process.env,
      ...session,
      USER_DATA_DIR: path.join(home, 'data'),
      TESSELWICK_BROWSER: browser,
      TESSELWICK_WORKSPACE: workspace,
    },
  })
  // A program that can't be spawned emits an error instead of an exit. Both end the wait, and the
  // missing stamp then throws.
  await new Promise((resolve) => child.once('exit', resolve).once('error', resolve))
  if (!existsSync(started)) throw new Error(`${program} started no browser`)
  // A stamp of 250,000,000 ns after the beginning gives 250 ms.
  return Number(readFileSync(started, 'utf8')) / 1e6 - begun
}

await measure({
  name: '`npm start` of an app that is built, to the browser’s start, against the app alone',
  ours: () => untilBrowser('npm', ['start']),
  floor: () => untilBrowser(process.execPath, [MAIN_FILE]),
  runs: 5,
})
rmSync(home, { recursive: true, force: true, maxRetries: 5 })
