import { Worker } from 'node:worker_threads'
import { type Changes, NO_CHANGES } from './held-files.ts'

/** Holds the files at `places` for a call, or without them tells what became of them. */
export type HoldAsked = { call: number; places?: readonly string[]; isLetGo?: boolean }
export type HoldTold = 'started' | { call: number; changes: Changes }

/** Beside the bundled main process; in development, where its source lies. */
const ENTRY = new URL(import.meta.filename.endsWith('.ts') ? './hold-worker.ts' : './hold-worker.js', import.meta.url)
/** What it remembers goes with it. */
const IDLE_MS = 120_000
/** A disk that does not answer holds up no command for longer. */
const ANSWERS_WITHIN_MS = 5000

type Holder = {
  worker: Worker
  started: Promise<void>
  /** Calls whose files are held. */
  open: Set<number>
  waiting: Map<number, (changes: Changes) => void>
  idle?: NodeJS.Timeout
}
let current: Holder | undefined
let lastCall = 0

function startFileHolder(): Holder {
  if (current) return current
  const { promise: started, resolve: hasStarted } = Promise.withResolvers<void>()
  const holder: Holder = { worker: new Worker(ENTRY), open: new Set(), started, waiting: new Map() }
  holder.worker.unref()
  const lose = () => {
    if (current === holder) current = undefined
    hasStarted()
    for (const answer of holder.waiting.values()) answer(NO_CHANGES)
  }
  holder.worker
    .on('message', (told: HoldTold) => (told === 'started' ? hasStarted() : holder.waiting.get(told.call)?.(told.changes)))
    .on('error', lose)
    .on('exit', lose)
  current = holder
  return holder
}

/** Remembers what files hold. The answer, asked once, tells what became of them; nothing, if nobody wants to know any more. */
export async function holdFiles(places: readonly string[]): Promise<(isLetGo?: boolean) => Promise<Changes>> {
  const holder = startFileHolder()
  const call = ++lastCall
  holder.open.add(call)
  await ask(holder, { call, places })
  return (isLetGo = false) => {
    holder.open.delete(call)
    return ask(holder, { call, isLetGo })
  }
}

async function ask(holder: Holder, asked: HoldAsked): Promise<Changes> {
  const { open, waiting, worker } = holder
  if (current !== holder) return NO_CHANGES
  clearTimeout(holder.idle)
  const { promise, resolve } = Promise.withResolvers<Changes>()
  waiting.set(asked.call, resolve)
  worker.ref()
  // How long a busy computer takes to start the thread says nothing of the disk.
  await holder.started
  // Those of other chats come first.
  const givesUp = setTimeout(() => void worker.terminate(), ANSWERS_WITHIN_MS * waiting.size)
  try {
    worker.postMessage(asked)
    return await promise
  } finally {
    clearTimeout(givesUp)
    waiting.delete(asked.call)
    if (!waiting.size) worker.unref()
    if (!open.size) holder.idle = setTimeout(() => void worker.terminate(), IDLE_MS).unref()
  }
}
