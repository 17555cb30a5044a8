import { fork, type ChildProcess, type ForkOptions } from 'node:child_process'
import { appPath } from '@tesselwick/shared/processes/start-program.ts'
import type { Asked, Told } from './serve-jobs.ts'

/**
 * The jobs that a process can do, by name. `tell` sends partial results. Inputs and results can be anything that `structuredClone` copies,
 * including dates, maps and bytes.
 */
export type Jobs = Record<string, (input: never, tell?: (part: unknown) => void) => Promise<unknown>>
type PartOf<Job> = Job extends (input: never, tell?: (part: infer Part) => void) => unknown ? Part : never

export type JobProcesses<Served extends Jobs> = {
  /**
   * Runs a job. Rejects with the job's error, with an error thrown by `onPart`, with ETIMEDOUT if the process was silent for too long, or
   * with ECANCELED if the process was told to end. The signal cancels the job. After the job has ended in any way, `onPart` is no longer
   * called.
   */
  run: <Name extends keyof Served & string>(
    name: Name,
    input: Parameters<Served[Name]>[0],
    onPart?: (part: PartOf<Served[Name]>) => void,
    signal?: AbortSignal,
  ) => ReturnType<Served[Name]>
  /** Ends the processes. Unfinished jobs fail. */
  end: () => void
}

export type JobSettings = {
  start: () => ChildProcess
  /** How long a job may run without sending anything. */
  limitMs: number
  /** How long a job waits before another process is started for it. */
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
 * Runs work that may hang, crash or use up all memory in separate processes. Each process does one job at a time and is killed if that
 * takes too long. Processes start with the first job and end when there are no more.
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
      // If other processes exist, they will do the waiting jobs.
      if (!workers.size) for (const job of waiting.splice(0)) job.reject(error)
      return undefined
    }
    const worker: Worker = { child }
    workers.add(worker)
    child.on('message', (told: Told) => hear(worker, told))
    // Unlike "exit", "close" comes after all of the process's messages.
    child.on('close', (_, signal) => {
      const reason = new Error('The process that worked on it ended')
      // For example because the computer is shutting down or somebody pressed Ctrl+C. Then the job isn't to blame.
      const isTold = signal !== null && ENDING_SIGNALS.includes(signal)
      drop(worker, isTold ? Object.assign(reason, { code: 'ECANCELED' }) : reason)
    })
    child.on('error', (error) => drop(worker, error))
    return worker
  }

  function next() {
    while (waiting.length) {
      // Skip cancelled jobs. One signal can cancel many, and none of them should start.
      if (waiting[0].signal?.aborted) {
        waiting.shift()
        continue
      }
      // Prefer the process that worked last, so that the others become idle and end.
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
    // The process couldn't be started. Its "error" event will say why.
    if (!worker.child.connected) return
    try {
      worker.child.send(job.asked, (error) => error && drop(worker, error))
    } catch (error) {
      // The input contains something that can't be sent.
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

  /** The worker's last messages may still arrive, but its job has ended anyway. */
  function drop(worker: Worker, reason?: unknown) {
    if (!workers.delete(worker)) return
    clearTimeout(worker.timer)
    // Without a process id, Node.js would send the signal to an arbitrary process.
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

/** Starts a process that serves jobs. It doesn't keep this process from ending. */
export function startJobProcess(entry: URL, { env = process.env }: Pick<ForkOptions, 'env'> = {}): ChildProcess {
  const child = fork(entry, {
    execArgv: [],
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    env: { ...env, PATH: appPath(env['PATH']) },
  })
  child.unref()
  child.channel?.unref()
  return child
}
