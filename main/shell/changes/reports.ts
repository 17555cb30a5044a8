import { spawn, type ChildProcess } from 'node:child_process'
import { constants, ftruncateSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { MessageChannel, Worker, type MessagePort } from 'node:worker_threads'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { WITH_SYSTEM_CALLS } from '../../base/system-calls.ts'
import { mkdirSync, mkdtemp, openSync, rm, rmSync } from '../../base/files/own-data.ts'
import { logger } from '../../base/logger.ts'
import { withinCall } from '../../base/turns/call-context.ts'
import { launchNative } from '../launch/launch-native.ts'
import { openPipe } from '../launch/process/pipes.ts'
import { bubblewrapState } from '../sandbox/bubblewrap/state.ts'
import { appNativeReach } from '../sandbox/wrap.ts'
import { changesDir, changesIn, forgetChanges } from './journal.ts'
import { placesNotKept } from './kept-places.ts'
import type { KeeperGiven } from './keeper/messages.ts'
import { SLOTS_BYTES } from './keeper/slots.ts'
import type { StarterGiven, StarterReady } from './keeper/starter-worker.ts'
import { reachStarter } from './start-watched.ts'

// On Linux, the system reports what agents' programs change, before they do. One thread of the app starts them, under a filter that they
// inherit, and a process of its own answers the reports. Everything is started with the first command, or when the app is idle.

const log = logger.scope('changes')
/** In the built app, all entries are next to the bundled main process. */
const entry = (name: string) => new URL(import.meta.filename.endsWith('.ts') ? `./keeper/${name}.ts` : `./${name}.js`, import.meta.url)

let tried: { store: string; answer: Promise<boolean> } | undefined

/** Whether the system reports what programs change. Tried once, by a command in the sandbox. */
export async function reportsChanges(): Promise<boolean> {
  if (process.platform !== 'linux' || bubblewrapState() !== 'works' || !process.env.TRY_KEEPER) return false
  const store = changesDir()
  if (tried?.store !== store) tried = { store, answer: tryOut(store) }
  return tried.answer
}

async function tryOut(store: string): Promise<boolean> {
  try {
    await startKeeper(store)
    if (await isNoted()) return true
    log.warn('What programs change is not reported here.')
  } catch (error) {
    log.warn(`What programs change can't be reported: ${messageOf(error)}`)
  }
  return false
}

const TRIED_WITHIN_MS = 10_000

/** Whether a program's change is in its journal. */
async function isNoted(): Promise<boolean> {
  const journal = `try-${process.pid}`
  const folder = await mkdtemp(path.join(changesDir(), 'try-'))
  const signal = AbortSignal.timeout(TRIED_WITHIN_MS)
  try {
    const reach = appNativeReach([folder])
    if (!reach) return false
    const start = { program: '/bin/sh', args: ['-c', ': > made'], cwd: folder, env: {}, reach, signal } as const
    const { exited } = await withinCall({ changes: { journal, call: 'try', isReported: true } }, () =>
      launchNative({ ...start, stdout: 'ignore', stderr: 'ignore' }),
    )
    await exited
    const { changes } = await changesIn(journal)
    return changes.some((change) => 'made' in change) && !changes.some((change) => 'missed' in change)
  } finally {
    await rm(folder, { recursive: true, force: true })
    await forgetChanges(journal)
  }
}

let starter: Promise<Starter> | undefined
/** Threads that will start such programs, but were there first. */
const early: MessagePort[] = []

/** A port through which another thread can start programs. Pass it on as `starter` of its `workerData`. */
export function portToStarter(): MessagePort {
  const { port1, port2 } = new MessageChannel()
  if (starter)
    void starter.then(
      ({ connect }) => connect(port1),
      () => {},
    )
  else early.push(port1)
  return port2
}

type Starter = {
  connect: (port: MessagePort) => void
  /** Has a keeper note everything in this folder. */
  keepIn: (store: string) => void
}

async function startKeeper(store: string) {
  starter ??= begin()
  const { connect, keepIn } = await starter
  keepIn(store)
  for (const port of early.splice(0)) connect(port)
}

async function begin(): Promise<Starter> {
  // Node.js starts the threads for files with the first such call. They mustn't come under the filter.
  await stat('/')
  const [asked, told] = [openPipe(), openPipe()]
  const worker = new Worker(entry('starter-worker'), {
    name: 'starter',
    execArgv: WITH_SYSTEM_CALLS,
    trackUnmanagedFds: false,
    workerData: { asked: asked.write, told: told.read } satisfies StarterGiven,
  })
  worker.unref()
  const ready = await new Promise<StarterReady>((resolve, reject) => {
    worker.once('message', resolve)
    worker.once('error', reject)
  })
  if ('failed' in ready) throw new Error(ready.failed)
  const connect = (port: MessagePort) => worker.postMessage(port, [port])
  const { port1, port2 } = new MessageChannel()
  connect(port1)
  reachStarter(port2)
  return { connect, keepIn: keeping([ready.listener, asked.read, told.write, openSlotsFile()]) }
}

/** Outlives each keeper, so that the next one can go on with what was at hand. */
function openSlotsFile(): number {
  const name = path.join(changesDir(), `slots-${process.pid}`)
  mkdirSync(changesDir(), { recursive: true, mode: 0o700 })
  const file = openSync(name, constants.O_RDWR | constants.O_CREAT | constants.O_TRUNC, 0o600)
  rmSync(name)
  ftruncateSync(file, SLOTS_BYTES)
  return file
}

/** How long to wait if a keeper has ended at once. */
const NEXT_AFTER_MS = 500

/** Starts a keeper whenever there is none. */
function keeping(descriptors: readonly number[]): Starter['keepIn'] {
  let keeper: ChildProcess | undefined
  let keptIn: string | undefined

  function start(store: string, isNext: boolean) {
    const began = performance.now()
    const given: KeeperGiven = { store, notKept: placesNotKept(), isNext }
    const started = spawn(process.execPath, [...WITH_SYSTEM_CALLS, fileURLToPath(entry('keeper-process')), JSON.stringify(given)], {
      // It goes on after the app for as long as any program lives, and keeps no disk from being removed.
      cwd: '/',
      detached: true,
      env: {},
      stdio: ['ignore', 'ignore', process.env.TRY_KEEPER === 'loud' ? 'inherit' : 'ignore', ...descriptors],
    })
    started.unref()
    keeper = started
    const startNext = () => {
      if (keeper !== started) return
      const isQuick = performance.now() - began < NEXT_AFTER_MS
      setTimeout(() => keeper === started && start(store, true), isQuick ? NEXT_AFTER_MS : 0).unref()
    }
    started.once('exit', startNext)
    started.once('error', startNext)
  }

  return (store) => {
    if (store === keptIn) return
    const before = keeper
    start(store, before !== undefined)
    keptIn = store
    before?.kill('SIGKILL')
  }
}
