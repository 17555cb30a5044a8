import { spawn, type ChildProcess } from 'node:child_process'
import { closeSync, constants, ftruncateSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { MessageChannel, Worker, type MessagePort } from 'node:worker_threads'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { mkdirSync, openSync, rmSync } from '../../base/files/own-data.ts'
import { logger } from '../../base/logger.ts'
import { WITH_SYSTEM_CALLS } from '../../base/system-calls.ts'
import { openPipe } from '../launch/process/pipes.ts'
import { placesNotKept } from './places-not-kept.ts'
import type { KeeperGiven } from './keeper/messages.ts'
import { SLOTS_BYTES } from './keeper/slots.ts'
import type { StarterGiven, StarterReady } from './keeper/starter-worker.ts'
import { reachStarter } from './start-watched.ts'

const log = logger.scope('changes')

// On Linux, the system reports what agents' programs change, before they do. One thread of the app starts them, under a filter that they
// inherit, and a process of its own, the keeper, answers the reports.

const STARTER = new URL('./keeper/starter-worker.ts', import.meta.url)
const KEEPER = new URL('./keeper/keeper-process.ts', import.meta.url)

type Starter = {
  connect: (port: MessagePort) => void
  /** Has a keeper note everything in this folder. */
  keepIn: (store: string | undefined) => void
}

let starter: Promise<Starter> | undefined
/** Threads that will start such programs, but were there first. */
const early: MessagePort[] = []

/** A port through which another thread can start such programs. Pass it on as `starter` of its `workerData`. */
export function portToStarter(): MessagePort {
  const { port1, port2 } = new MessageChannel()
  if (starter) void connect(port1)
  else early.push(port1)
  return port2
}

async function connect(...ports: MessagePort[]) {
  try {
    const found = await starter
    for (const port of ports) found?.connect(port)
  } catch {
    // Whoever started it is told.
  }
}

/** Throws if the system can't report changes. */
export async function startKeeping(store: string): Promise<void> {
  starter ??= begin(store)
  const { keepIn } = await starter
  keepIn(store)
  await connect(...early.splice(0))
}

/** For when reports turn out not to work. No program may start under the filter from then on. */
export async function stopKeeping(): Promise<void> {
  await starter?.then(
    ({ keepIn }) => keepIn(undefined),
    () => {},
  )
}

async function begin(store: string): Promise<Starter> {
  // Node.js starts the threads for files with the first such call. They mustn't come under the filter.
  await stat('/')
  const [asked, told] = [openPipe(), openPipe()]
  const worker = new Worker(STARTER, {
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
  const { listener } = ready
  // If there is no keeper, the thread may wait for one. It is let go when nobody can answer any more.
  process.once('exit', () => closeSync(listener))
  const { port1, port2 } = new MessageChannel()
  worker.postMessage(port1, [port1])
  reachStarter(port2)
  return {
    connect: (port) => worker.postMessage(port, [port]),
    keepIn: createKeeper([listener, asked.read, told.write, openSlotsFile(store)]),
  }
}

/** Outlives each keeper, so that the next one can go on with what was at hand. */
function openSlotsFile(store: string): number {
  const name = path.join(store, `slots-${process.pid}`)
  mkdirSync(store, { recursive: true, mode: 0o700 })
  const file = openSync(name, constants.O_RDWR | constants.O_CREAT | constants.O_TRUNC, 0o600)
  rmSync(name)
  ftruncateSync(file, SLOTS_BYTES)
  return file
}

/** How long to wait if a keeper has ended at once. After a few of these, programs are only let go on. */
const NEXT_AFTER_MS = 500
const MOST_QUICK = 3

/** Sees to it that there is always a keeper, and always one. */
function createKeeper(descriptors: readonly number[]): Starter['keepIn'] {
  let keeper: ChildProcess | undefined
  let keptIn: string | undefined
  let quick = 0

  function start(given: KeeperGiven) {
    const began = performance.now()
    mkdirSync(given.store, { recursive: true, mode: 0o700 })
    // What it says when it ends by a fault.
    const faults = openSync(path.join(given.store, 'keeper-faults'), given.isNext ? 'a' : 'w', 0o600)
    const started = spawn(process.execPath, [...WITH_SYSTEM_CALLS, fileURLToPath(KEEPER), JSON.stringify(given)], {
      // It goes on after the app for as long as any program lives, and keeps no disk from being removed.
      cwd: '/',
      detached: true,
      env: {},
      stdio: ['ignore', 'ignore', faults, ...descriptors],
    })
    closeSync(faults)
    started.unref()
    keeper = started
    const startNext = () => {
      if (keeper !== started) return
      const isQuick = performance.now() - began < NEXT_AFTER_MS
      quick = isQuick ? quick + 1 : 0
      next({ ...given, isNext: true, isBare: quick >= MOST_QUICK }, isQuick ? NEXT_AFTER_MS : 0)
    }
    started.once('exit', startNext)
    started.once('error', startNext)
  }

  function next(given: KeeperGiven, afterMs: number) {
    setTimeout(() => {
      if (keptIn !== given.store) return
      try {
        start(given)
      } catch (error) {
        // The disk may be full, or the computer busy.
        log.warn(`No keeper could be started: ${messageOf(error)}`)
        next(given, NEXT_AFTER_MS)
      }
    }, afterMs).unref()
  }

  return (store) => {
    if (store === keptIn) return
    const isNext = keptIn !== undefined
    keptIn = store
    const before = keeper
    keeper = undefined
    before?.kill('SIGKILL')
    if (store !== undefined) start({ store, notKept: placesNotKept(), isNext })
  }
}
