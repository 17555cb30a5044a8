import { fork, type ChildProcess, type ForkOptions } from 'node:child_process'
import type { Asked, Told } from './serve-jobs.ts'

/** What a process can be asked, by name. Parts are told on the way. */
export type Jobs = Record<string, (input: never, tell?: (part: unknown) => void) => Promise<unknown>>
type PartOf<Job> = Job extends (input: never, tell?: (part: infer Part) => void) => unknown ? Part : never

export type JobProcesses<Served extends Jobs> = {
  /**
   * Rejects with the job's error, with ETIMEDOUT when its process told nothing in time, or with ECANCELED when that was told to end.
   * The signal ends a job that nobody waits for any more.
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
  reject: (error: Error) => void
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

  function begin(): Worker {
    const worker: Worker = { child: start() }
    workers.add(worker)
    worker.child.on('message', (told: Told) => hear(worker, told))
    worker.child.once('exit', (_, signal) => {
      const reason = new Error('The process that worked on it ended')
      // The computer shuts down, say, or somebody pressed Ctrl+C: that is not the job's fault.
      const isTold = signal !== null && ENDING_SIGNALS.includes(signal)
      drop(worker, isTold ? Object.assign(reason, { code: 'ECANCELED' }) : reason)
    })
    worker.child.once('error', (error) => drop(worker, error))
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
      const worker = Array.from(workers).findLast(({ job }) => !job) ?? (workers.size === 0 ? begin() : undefined)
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
    worker.child.send(job.asked, (error) => error && drop(worker, error))
  }

  function hear(worker: Worker, told: Told) {
    worker.hasStarted = true
    const { job } = worker
    if (!job || 'started' in told) return
    if ('part' in told) {
      worker.timer?.refresh()
      return job.onPart?.(told.part as never)
    }
    if ('answer' in told) job.resolve(told.answer as never)
    else job.reject(Object.assign(new Error(told.error.message), { code: told.error.code }))
    worker.job = undefined
    if ('answer' in told && told.isLast) return drop(worker)
    clearTimeout(worker.timer)
    worker.timer = setTimeout(() => drop(worker), idleMs).unref()
    workers.delete(worker)
    workers.add(worker)
    next()
  }

  function drop(worker: Worker, reason?: Error) {
    if (!workers.delete(worker)) return
    clearTimeout(worker.timer)
    worker.child.kill('SIGKILL')
    if (reason) worker.job?.reject(reason)
    next()
  }

  function giveUp(job: Job, reason: Error) {
    const turn = waiting.indexOf(job)
    if (turn >= 0) waiting.splice(turn, 1)
    for (const worker of workers) if (worker.job === job) drop(worker)
    job.reject(reason)
  }

  const end = () => {
    process.off('exit', end)
    const reason = Object.assign(new Error('The app no longer asks'), { code: 'ECANCELED' })
    for (const job of waiting.splice(0)) job.reject(reason)
    for (const worker of workers) drop(worker, reason)
  }
  process.once('exit', end)
  return {
    run: (job, input, onPart, signal) =>
      new Promise<never>((resolve, reject) => {
        signal?.throwIfAborted()
        const given: Job = { asked: { job, input }, onPart, signal, resolve, reject }
        signal?.addEventListener('abort', () => giveUp(given, signal.reason as Error), { once: true })
        waiting.push(given)
        next()
      }) as never,
    end,
  }
}

/** Starts the program of a process that serves jobs, so that it keeps nobody from ending. */
export function startJobProcess(entry: URL, options: Pick<ForkOptions, 'env' | 'serialization'> = {}): ChildProcess {
  const child = fork(entry, { execArgv: [], stdio: ['ignore', 'ignore', 'inherit', 'ipc'], ...options })
  child.unref()
  child.channel?.unref()
  return child
}
