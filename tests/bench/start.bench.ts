// How long a person waits for the first thing to see and for their chat, against the same browser that opens a bare window.
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { attachToBrowser, writeOpenBrowser } from '../app/drive-browser.ts'
import { runApp } from '../app/run-app.ts'
import { openChat, runAppWithChats, TRANSCRIPT } from './app-with-chats.ts'
import { report } from './measure.ts'

/** Looking into the browser while it starts would slow it down. */
const LOOK_AFTER_MS = 2500
/** A bare window now and then takes twice as long for no reason of ours. */
const STALLED_MS = 1000
const RUNS = 9

// The app is left with a chat open, and comes back to it.
const before = await runAppWithChats({ 'A tour': 40 })
await openChat(before.window, 'A tour')
await before.window.locator(TRANSCRIPT).getByText('That is all for day 40.').waitFor()
await before.stop()
const { home } = before
const floorHome = mkdtempSync(path.join(tmpdir(), 'tesselwick-bench-'))

/** Notes when the browser's program starts, then starts it. */
async function writeTimedBrowser(folder: string) {
  const browser = await writeOpenBrowser(folder)
  const timed = path.join(folder, 'timed-browser')
  writeFileSync(timed, `#!/bin/sh\ndate +%s%N >'${folder}/started'\nexec '${browser}' "$@"\n`, { mode: 0o755 })
  return timed
}
const browserStartedAt = (folder: string) => Number(readFileSync(path.join(folder, 'started'), 'utf8')) / 1e6

/** When the window was first drawn, and when words within `within` were, as the browser itself has noted it. */
async function paintedAt(folder: string, within: string): Promise<{ first: number; words: number }> {
  await wait(LOOK_AFTER_MS)
  const { browser, detach } = await attachToBrowser(folder, AbortSignal.timeout(10_000))
  // On a busy machine the window may still be on its way.
  const page = browser.contexts()[0].pages()[0] ?? (await browser.contexts()[0].waitForEvent('page'))
  const painted = await page.waitForFunction((selector) => {
    const largest = new PerformanceObserver(() => {})
    largest.observe({ type: 'largest-contentful-paint', buffered: true })
    const words = (largest.takeRecords() as LargestContentfulPaint[]).find(({ element }) => element?.closest(selector))
    largest.disconnect()
    const [first] = performance.getEntriesByName('first-contentful-paint')
    return first && words && { first: performance.timeOrigin + first.startTime, words: performance.timeOrigin + words.startTime }
  }, within)
  const times = await painted.jsonValue()
  await detach()
  if (!times) throw new Error('The window drew nothing')
  return times
}

const values = { sinceMain: [] as number[], sinceBrowser: [] as number[], chat: [] as number[], bare: [] as number[] }

async function ours() {
  const begun = performance.timeOrigin + performance.now()
  const app = await runApp({ home, environment: { SKIP_ONBOARDING: 'true', TESSELWICK_BROWSER: await writeTimedBrowser(home) } })
  const painted = await paintedAt(home, TRANSCRIPT)
  await app.end()
  values.sinceMain.push(painted.first - begun)
  values.sinceBrowser.push(painted.first - browserStartedAt(home))
  values.chat.push(painted.words - browserStartedAt(home))
}

async function floor() {
  const flags = [`--user-data-dir=${floorHome}/profile`, '--headless=new', '--no-first-run', '--no-default-browser-check']
  if (process.getuid?.() === 0) flags.push('--no-sandbox')
  const child = spawn(await writeTimedBrowser(floorHome), [...flags, '--app=data:text/html,<p>Bare'], { stdio: 'ignore' })
  const painted = await paintedAt(floorHome, 'body')
  const gone = new Promise((resolve) => child.once('exit', resolve))
  child.kill()
  await gone
  values.bare.push(painted.first - browserStartedAt(floorHome))
}

// The first run of each warms the disk's cache, sets the bare window's profile up and does not count.
for (let run = 0; run <= RUNS; run++) {
  await ours()
  await floor()
}
const [sinceMain, sinceBrowser, chat, bare] = [values.sinceMain, values.sinceBrowser, values.chat, values.bare].map((all) => all.slice(1))
const counted = bare.filter((value) => value <= STALLED_MS)
report({ name: 'first paint after the browser’s start', ours: sinceBrowser, floor: counted, atMost: 1.4 })
report({ name: 'first paint after the app’s start', ours: sinceMain, floor: counted })
report({ name: 'a drawn chat after the browser’s start', ours: chat, floor: counted, atMost: 2 })
await before.end()
rmSync(floorHome, { recursive: true, force: true, maxRetries: 5 })
