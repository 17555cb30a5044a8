// How long a person waits for the first thing to see, against the same browser that opens a bare window.
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { attachToBrowser, writeOpenBrowser } from '../app/drive-browser.ts'
import { runApp } from '../app/run-app.ts'
import { report } from './measure.ts'

/** Looking into the browser while it starts would slow it down. */
const LOOK_AFTER_MS = 2500
/** A bare window now and then takes twice as long for no reason of ours. */
const STALLED_MS = 1000
const RUNS = 9

const home = mkdtempSync(path.join(tmpdir(), 'tesselwick-bench-'))
const floorHome = mkdtempSync(path.join(tmpdir(), 'tesselwick-bench-'))

/** Notes when the browser's program starts, then starts it. */
async function writeTimedBrowser(folder: string) {
  const browser = await writeOpenBrowser(folder)
  const timed = path.join(folder, 'timed-browser')
  writeFileSync(timed, `#!/bin/sh\ndate +%s%N >'${folder}/started'\nexec '${browser}' "$@"\n`, { mode: 0o755 })
  return timed
}
const browserStartedAt = (folder: string) => Number(readFileSync(path.join(folder, 'started'), 'utf8')) / 1e6

async function firstPaintAt(folder: string): Promise<number> {
  await wait(LOOK_AFTER_MS)
  const { browser, detach } = await attachToBrowser(folder, AbortSignal.timeout(10_000))
  const painted = async () =>
    browser
      .contexts()[0]
      .pages()[0]
      ?.evaluate(() => performance.timeOrigin + (performance.getEntriesByName('first-contentful-paint')[0]?.startTime ?? Number.NaN))
  // On a busy machine the window may still be on its way.
  let at = await painted()
  while (!at) {
    await wait(200)
    at = await painted()
  }
  await detach()
  return at
}

const values = { sinceMain: [] as number[], sinceBrowser: [] as number[], bare: [] as number[] }

async function ours() {
  const begun = performance.timeOrigin + performance.now()
  const app = await runApp({ home, environment: { TESSELWICK_BROWSER: await writeTimedBrowser(home) } })
  const painted = await firstPaintAt(home)
  await app.end()
  values.sinceMain.push(painted - begun)
  values.sinceBrowser.push(painted - browserStartedAt(home))
}

async function floor() {
  const flags = [`--user-data-dir=${floorHome}/profile`, '--headless=new', '--no-first-run', '--no-default-browser-check']
  if (process.getuid?.() === 0) flags.push('--no-sandbox')
  const child = spawn(await writeTimedBrowser(floorHome), [...flags, '--app=data:text/html,<p>Bare'], { stdio: 'ignore' })
  const painted = await firstPaintAt(floorHome)
  const gone = new Promise((resolve) => child.once('exit', resolve))
  child.kill()
  await gone
  values.bare.push(painted - browserStartedAt(floorHome))
}

// The first run of each sets its profile up and does not count.
for (let run = 0; run <= RUNS; run++) {
  await ours()
  await floor()
}
const [sinceMain, sinceBrowser, bare] = [values.sinceMain, values.sinceBrowser, values.bare].map((all) => all.slice(1))
const counted = bare.filter((value) => value <= STALLED_MS)
report({ name: 'first paint after the browser’s start', ours: sinceBrowser, floor: counted, atMost: 1.4 })
report({ name: 'first paint after the app’s start', ours: sinceMain, floor: counted })
for (const folder of [home, floorHome]) rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
