import { fork, type ChildProcess } from 'node:child_process'
import type { Asked, Told } from './disk-process.ts'
import type { LOOKS } from './looks.ts'

/**
 * Looks at the person's disks, from other processes. A disk that is gone holds up whoever looks at it, some for ever, and a process
 * with such a thread cannot even end: so the main process looks at no path itself before it has answered here.
 */
export type Disk = {
  /**
   * Rejects with the file system's error, or with ETIMEDOUT when the disk does not answer. Parts are told on the way, as the look
   * finds them. The signal ends a long look that nobody waits for any more.
   */
  look<Name extends LookName>(
    name: Name,
    input: Parameters<Looks[Name]>[0],
    onPart?: (part: PartOf<Name>) => void,
    signal?: AbortSignal,
  ): ReturnType<Looks[Name]>
  /** Ends its processes; what they were asked fails. */
  end: () => void
}

type Looks = typeof LOOKS
export type LookName = keyof Looks
type PartOf<Name extends LookName> = Parameters<Looks[Name]> extends [unknown, ((part: infer Part) => void)?] ? Part : never

type Job = { asked: Asked; onPart?: (part: never) => void; resolve: (answer: never) => void; reject: (error: Error) => void }
type Looker = { child: ChildProcess; hasStarted?: boolean; job?: Job; timer?: NodeJS.Timeout }

type DiskSettings = {
  start?: () => ChildProcess
  /** How long a look may go without telling anything. A disk at rest needs some seconds to spin up. */
  limitMs?: number
  /** How long a look waits for its turn before another process is started for it. */
  crowdedMs?: number
  idleMs?: number
}
const MOST_PROCESSES = 12

export function createDisk({ start = startProcess, limitMs = 15_000, crowdedMs = 150, idleMs = 30_000 }: DiskSettings = {}): Disk {
  const waiting: Job[] = []
  const lookers = new Set<Looker>()
  let crowded: NodeJS.Timeout | undefined

  function begin(): Looker {
    const looker: Looker = { child: start() }
    lookers.add(looker)
    looker.child.on('message', (told: Told) => hear(looker, told))
    const lost = () => drop(looker, new Error('The look at the disk was cut short'))
    looker.child.once('exit', lost)
    looker.child.once('error', lost)
    return looker
  }

  function next() {
    while (waiting.length) {
      // The one that worked last works next, so that the others come to their end.
      const looker = Array.from(lookers).findLast(({ job }) => !job) ?? (lookers.size === 0 ? begin() : undefined)
      if (!looker) break
      give(looker, waiting.shift()!)
    }
    if (!waiting.length || crowded) return
    crowded = setTimeout(() => {
      crowded = undefined
      const isStarting = Array.from(lookers).some(({ hasStarted }) => !hasStarted)
      if (waiting.length && !isStarting && lookers.size < MOST_PROCESSES) begin()
      next()
    }, crowdedMs)
  }

  function give(looker: Looker, job: Job) {
    clearTimeout(looker.timer)
    looker.job = job
    looker.timer = setTimeout(() => drop(looker, Object.assign(new Error('The disk does not answer'), { code: 'ETIMEDOUT' })), limitMs)
    looker.child.send(job.asked, (error) => error && drop(looker, error))
  }

  function hear(looker: Looker, told: Told) {
    looker.hasStarted = true
    const { job } = looker
    if (!job || 'started' in told) return
    if ('part' in told) {
      looker.timer?.refresh()
      return job.onPart?.(told.part as never)
    }
    if ('answer' in told) job.resolve(told.answer as never)
    else job.reject(Object.assign(new Error(told.error.message), { code: told.error.code }))
    looker.job = undefined
    if ('answer' in told && told.isLast) return drop(looker)
    clearTimeout(looker.timer)
    looker.timer = setTimeout(() => drop(looker), idleMs).unref()
    lookers.delete(looker)
    lookers.add(looker)
    next()
  }

  function drop(looker: Looker, reason?: Error) {
    if (!lookers.delete(looker)) return
    clearTimeout(looker.timer)
    looker.child.kill('SIGKILL')
    if (reason) looker.job?.reject(reason)
    next()
  }

  function giveUp(job: Job, reason: Error) {
    const turn = waiting.indexOf(job)
    if (turn >= 0) waiting.splice(turn, 1)
    for (const looker of lookers) if (looker.job === job) drop(looker)
    job.reject(reason)
  }

  const end = () => {
    process.off('exit', end)
    const reason = new Error('The app no longer looks')
    for (const job of waiting.splice(0)) job.reject(reason)
    for (const looker of lookers) drop(looker, reason)
  }
  process.once('exit', end)
  return {
    look: (look, input, onPart, signal) =>
      new Promise<never>((resolve, reject) => {
        signal?.throwIfAborted()
        const job: Job = { asked: { look, input }, onPart, resolve, reject }
        signal?.addEventListener('abort', () => giveUp(job, signal.reason as Error), { once: true })
        waiting.push(job)
        next()
      }) as never,
    end,
  }
}

/** Beside the bundled main process; in development, where its source lies. */
const ENTRY = new URL(import.meta.filename.endsWith('.ts') ? './disk-process.ts' : './disk-process.js', import.meta.url)

function startProcess(): ChildProcess {
  const child = fork(ENTRY, {
    execArgv: [],
    // Threads for links to disks that are gone. All else it does on its main one, which is quicker.
    env: { ...process.env, UV_THREADPOOL_SIZE: '16' },
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  })
  child.unref()
  child.channel?.unref()
  return child
}

/** For all rooms, so that they wait for a dead disk in one place. It starts with the first look. */
export const thisDisk = createDisk()
