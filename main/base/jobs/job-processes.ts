import { fork, type ChildProcess, type ForkOptions } from 'node:child_process'
import type { Asked, Told } from './serve-jobs.ts'

/**
 * What a process can be asked, by name. Parts are told on the way. Whatever `structuredClone` copies travels as it is: nothing, dates,
 * maps and bytes too.
 */
export type Jobs = Record<string, (input: never, tell?: (part: unknown) => void) => Promise<unknown>>
type PartOf<Job> = Job extends (input: never, tell?: (part: infer Part) => void) => unknown ? Part : never

export type JobProcesses<Served extends Jobs> = {
  /**
   * Rejects with the job's error, with what `onPart` throws, with ETIMEDOUT when its process told nothing in time, or with ECANCELED when
   * that was told to end. The signal ends a job that nobody waits for any more. No part comes once the job is over, however it ended.
   */
  run: <Name extends keyof Served & string>(
    name: Name,
    input: Parameters<Served[Name]>[0],
    onPart?: (part: PartOf<Served[Name]>) => void,
    signal?: AbortSignal,
  ) => ReturnType<Served[Name]>
  /** Ends the processes; what they were asked fails. */
  end: () => void
}

export type JobSettings = {
  start: () => ChildProcess
  /** How long a job may go without telling anything. */
  limitMs: number
  /** How long a job waits for its turn before another process is started for it. */
  crowdedMs: number
  mostProcesses: number
  idleMs?: number
}

type Job = {
  asked: Asked
  onPart?: (part: never) => void
  signal?: AbortSignal
  resolve: (answer: never) => void
  reject: (error: unknown) => void
}
const ENDING_SIGNALS: readonly NodeJS.Signals[] = ['SIGHUP', 'SIGINT', 'SIGTERM']
type Worker = { child: ChildProcess; hasStarted?: boolean; job?: Job; timer?: NodeJS.Timeout }

/**
 * Work that may hang, crash or take all memory, done by other processes: one job at a time in each, which is killed when the job is
 * overdue. They start with the first job and end when nobody has another.
 */
export function createJobProcesses<Served extends Jobs>(settings: JobSettings): JobProcesses<Served> {
  const { crowdedMs, idleMs = 30_000, limitMs, mostProcesses, start } = settings
  const waiting: Job[] = []
  const workers = new Set<Worker>()
  let crowded: NodeJS.Timeout | undefined

  function begin(): Worker | undefined {
    let child: ChildProcess
    try {
      child = start()
    } catch (error) {
      // Those who wait are served by the other processes, if there are any.
      if (!workers.size) for (const job of waiting.splice(0)) job.reject(error)
      return undefined
    }
    const worker: Worker = { child }
    workers.add(worker)
    child.on('message', (told: Told) => hear(worker, told))
    // Unlike "exit", this comes after all that it told.
    child.on('close', (_, signal) => {
      const reason = new Error('The process that worked on it ended')
      // The computer shuts down, say, or somebody pressed Ctrl+C: that is not the job's fault.
      const isTold = signal !== null && ENDING_SIGNALS.includes(signal)
      drop(worker, isTold ? Object.assign(reason, { code: 'ECANCELED' }) : reason)
    })
    child.on('error', (error) => drop(worker, error))
    return worker
  }

  function next() {
    while (waiting.length) {
      // One signal can end many jobs: none of the others is begun as the first is given up.
      if (waiting[0].signal?.aborted) {
        waiting.shift()
        continue
      }
      // The one that worked last works next, so that the others come to their end.
      const resting = Array.from(workers).findLast(({ child, job }) => !job && child.connected)
      const worker = resting ?? (workers.size === 0 ? begin() : undefined)
      if (!worker) break
      give(worker, waiting.shift()!)
    }
    if (!waiting.length || crowded) return
    crowded = setTimeout(() => {
      crowded = undefined
      const isStarting = Array.from(workers).some(({ hasStarted }) => !hasStarted)
      if (waiting.length && !isStarting && workers.size < mostProcesses) begin()
      next()
    }, crowdedMs)
  }

  function give(worker: Worker, job: Job) {
    clearTimeout(worker.timer)
    worker.job = job
    worker.timer = setTimeout(() => drop(worker, Object.assign(new Error('There was no answer in time'), { code: 'ETIMEDOUT' })), limitMs)
    // What could not be started has nothing to send with; its "error" tells why.
    if (!worker.child.connected) return
    try {
      worker.child.send(job.asked, (error) => error && drop(worker, error))
    } catch (error) {
      // It holds what does not travel.
      drop(worker, error)
    }
  }

  function hear(worker: Worker, told: Told) {
    worker.hasStarted = true
    const { job } = worker
    if (!job || 'started' in told) return
    if ('part' in told) {
      worker.timer?.refresh()
      try {
        job.onPart?.(told.part as never)
      } catch (error) {
        drop(worker, error)
      }
      return
    }
    worker.job = undefined
    if ('error' in told) job.reject(Object.assign(new Error(told.error.message), { code: told.error.code }))
    else {
      job.resolve(told.answer as never)
      if (told.isLast) return drop(worker)
    }
    clearTimeout(worker.timer)
    worker.timer = setTimeout(() => drop(worker), idleMs).unref()
    workers.delete(worker)
    workers.add(worker)
    next()
  }

  /** What it told before it ended may still be on its way: its job is over all the same. */
  function drop(worker: Worker, reason?: unknown) {
    if (!workers.delete(worker)) return
    clearTimeout(worker.timer)
    // For what never started, Node.js signals whatever number lies in its memory.
    if (worker.child.pid !== undefined) worker.child.kill('SIGKILL')
    worker.job?.reject(reason)
    worker.job = undefined
    next()
  }

  function giveUp(job: Job, reason: unknown) {
    const turn = waiting.indexOf(job)
    if (turn >= 0) waiting.splice(turn, 1)
    job.reject(reason)
    for (const worker of workers) if (worker.job === job) drop(worker, reason)
  }

  const end = () => {
    process.off('exit', end)
    const reason = Object.assign(new Error('The app no longer asks'), { code: 'ECANCELED' })
    for (const job of waiting.splice(0)) job.reject(reason)
    for (const worker of workers) drop(worker, reason)
  }
  process.once('exit', end)
  return {
    run: (async (job, input, onPart, signal) => {
      signal?.throwIfAborted()
      const { promise, reject, resolve } = Promise.withResolvers<never>()
      const given: Job = { asked: { job, input }, onPart, signal, resolve, reject }
      const leave = () => giveUp(given, signal?.reason)
      signal?.addEventListener('abort', leave, { once: true })
      waiting.push(given)
      next()
      try {
        return await promise
      } finally {
        signal?.removeEventListener('abort', leave)
      }
    }) as JobProcesses<Served>['run'],
    end,
  }
}

/** Starts the program of a process that serves jobs, so that it keeps nobody from ending. */
export function startJobProcess(entry: URL, options: Pick<ForkOptions, 'env'> = {}): ChildProcess {
  const child = fork(entry, { execArgv: [], serialization: 'advanced', stdio: ['ignore', 'ignore', 'inherit', 'ipc'], ...options })
  child.unref()
  child.channel?.unref()
  return child
}
