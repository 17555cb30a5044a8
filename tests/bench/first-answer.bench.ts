// How long the main process takes from its start to the first procedure call that it answers, with ten thousand chats.
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { writeChats } from '@tesselwick/workspace/lib/chat-list/written-chats.fixture.ts'
import { runApp } from '../app/run-app.ts'
import { measure } from './measure.ts'

const CHATS = 10_000
/** If a window never sends a request or gets no answer, the following benchmarks must not wait for it. */
const LONGEST_WAIT_MS = 60_000
/** The first run, which doesn't count, stays until it has noted on disk what the others needn't read again, as after any day's work. */
const NOTES_AFTER_MS = 20_000
const ANSWERED = /First procedure answered after (\d+) ms/g
const home = mkdtempSync(path.join(tmpdir(), 'tesselwick-bench-'))
writeChats(path.join(home, 'Workspace/.tesselwick/chats'), CHATS)
const log = path.join(home, 'data/logs/main.log')
let runs = 0

await measure({
  name: `the first procedure that a start with ${CHATS} chats answers, against a bare process of Node.js`,
  async ours() {
    const app = await runApp({ home })
    let answered: RegExpMatchArray[] = []
    const until = performance.now() + LONGEST_WAIT_MS
    for (runs++; answered.length < runs && performance.now() < until; await wait(50)) {
      try {
        answered = Array.from(readFileSync(log, 'utf8').matchAll(ANSWERED))
      } catch {
        // The first run hasn't written its log yet.
      }
    }
    if (runs === 1) await wait(NOTES_AFTER_MS)
    await app.end()
    if (answered.length < runs) throw new Error(`No procedure was answered within ${LONGEST_WAIT_MS / 1000} s`)
    return Number(answered.at(-1)?.[1])
  },
  floor: () => void execFileSync(process.execPath, ['-e', '0']),
  runs: 5,
})

const steps = Array.from(readFileSync(log, 'utf8').matchAll(/\(boot\) ([\w.]+) took (\d+) ms/g))
const last = steps.slice(steps.findLastIndex(([, name]) => name === 'openWorkspace'))
console.log(`  steps of the last start: ${last.map(([, name, took]) => `${name} ${took} ms`).join(', ')}`)
rmSync(home, { recursive: true, force: true, maxRetries: 5 })
