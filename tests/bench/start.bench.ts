// How long a person waits until the app shows something and until it shows their chat, compared with an empty window in the same browser.
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { attachToBrowser, writeOpenBrowser } from '../app/drive-browser.ts'
import { runApp } from '../app/run-app.ts'
import { openChat, runAppWithChats, TRANSCRIPT } from './app-with-chats.ts'
import { report } from './measure.ts'

/** Connecting to the browser while it starts would slow it down. */
const LOOK_AFTER_MS = 2500
/** Sometimes an empty window takes twice as long, for reasons outside the app. */
const STALLED_MS = 1000
const RUNS = 9

// The app was closed with a chat open, and restores it.
const before = await runAppWithChats({ 'A tour': 40 })
await openChat(before.window, 'A tour')
await before.window.locator(TRANSCRIPT).getByText('That is all for day 40.').waitFor()
await before.stop()
const { home } = before
const floorHome = mkdtempSync(path.join(tmpdir(), 'tesselwick-bench-'))

/** Writes a program that records the time and then starts the browser. */
async function writeTimedBrowser(folder: string) {
  const browser = await writeOpenBrowser(folder)
  const timed = path.join(folder, 'timed-browser')
  writeFileSync(timed, `#!/bin/sh\ndate +%s%N >'${folder}/started'\nexec '${browser}' "$@"\n`, { mode: 0o755 })
  return timed
}
const browserStartedAt = (folder: string) => Number(readFileSync(path.join(folder, 'started'), 'utf8')) / 1e6

/** When the browser first drew the window, and when it first drew text within `within`. */
async function paintedAt(folder: string, within: string): Promise<{ first: number; words: number }> {
  await wait(LOOK_AFTER_MS)
  const { browser, detach } = await attachToBrowser(folder, AbortSignal.timeout(10_000))
  // On a busy computer, the window may not have appeared yet.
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

// The first run of each fills the disk's cache and sets up the empty window's profile. It doesn't count.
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
