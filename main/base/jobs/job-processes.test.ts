/*
 * Runs jobs in real child processes and checks that a failure, a cancellation or a crash ends only
 * the job concerned. Most tests finish with a plain `echo` job, which shows that the queue moves
 * on and a usable process is found or started. Where the start itself matters, a test passes its
 * own `start`.
 */
import { ChildProcess } from 'node:child_process'
import { expect, onTestFinished, test } from 'vitest'
import { createJobProcesses, startJobProcess, type JobSettings } from './job-processes.ts'
import type { OddJobs } from './odd-jobs.fixture.ts'

const start = () => startJobProcess(new URL('odd-jobs.fixture.ts', import.meta.url))

// If a listener throws, the test fails, because nothing else would notice.
function oddJobs(settings: Partial<JobSettings> = {}) {
  // One process at most makes jobs queue behind each other. The limits of 10 s keep the timers out
  // of the way unless a test overrides them.
  const processes = createJobProcesses<OddJobs>({ start, limitMs: 10_000, crowdedMs: 10_000, mostProcesses: 1, ...settings })
  onTestFinished(processes.end)
  return processes
}

test('a job is called and answered according to its types', async () => {
  const { run } = oddJobs()
  expect(await run('nothing', undefined)).toBeUndefined()
  // JSON would lose or refuse most of these values, so they show that the structured serialization
  // is in use.
  const value = [undefined, { missing: undefined }, new Map([['at', new Date(5)]]), 2n ** 70n, new Uint8Array([1, 2]), Number.NaN]
  expect(await run('echo', value)).toStrictEqual(value)
  await expect(run('unsendable', undefined)).rejects.toThrow('could not be cloned')
  await expect(run('echo', () => {})).rejects.toThrow('could not be cloned')
  expect(await run('echo', 'and goes on')).toBe('and goes on')
})

test('an error while handling a part reaches the caller, and the next job still works', async () => {
  const { run } = oddJobs()
  const parts: unknown[] = []
  const refusing = run('flood', 500, (part) => {
    parts.push(part)
    throw new Error('Enough')
  })
  await expect(refusing).rejects.toThrow('Enough')
  expect(await run('echo', 'next')).toBe('next')
  // The error drops the worker and clears its job, so parts that are still arriving are ignored.
  expect(parts).toEqual([0])
})

test('a canceled job reports nothing more, and its process is not used again', async () => {
  const started: ChildProcess[] = []
  const { run } = oddJobs({
    start() {
      started.push(start())
      return started.at(-1)!
    },
  })
  const left = new AbortController()
  const parts: unknown[] = []
  const reading = run(
    'flood',
    5000,
    (part) => {
      parts.push(part)
      if (part === 10) left.abort(new Error('Left'))
    },
    left.signal,
  )
  // Has to wait, because the only process is busy. Aborting the first job drops that process, and
  // this job gets a new one.
  const next = run('echo', 'next')
  await expect(reading).rejects.toThrow('Left')
  expect(await next).toBe('next')
  // Parts 0 to 10. The abort happens inside `onPart`, and nothing sent after part 10 may get
  // through.
  expect(parts).toHaveLength(11)
  await expect.poll(() => started.map(({ signalCode }) => signalCode)).toEqual(['SIGKILL', null])
})

test('if a process dies, only its own job fails', async () => {
  const { run } = oddJobs()
  const parts: unknown[] = []
  await expect(run('die', null, (part) => parts.push(part))).rejects.toThrow('The process that worked on it ended')
  // Jobs fail on "close" rather than "exit", so a part sent just before the death still arrives.
  expect(parts).toEqual(['last words'])
  expect(await run('echo', 'next')).toBe('next')
})

test.each([
  [
    'at once',
    () => {
      throw new Error('No room')
    },
  ],
  [
    'as where no more files can be opened',
    () => {
      const child = new ChildProcess()
      // This child has no process id, so dropping it must not try to send a signal.
      child.kill = () => {
        throw new Error('Nobody knows whom this signal would reach')
      }
      // Delayed, because the listener for "error" is added only after `start` has returned.
      process.nextTick(() => child.emit('error', new Error('No room')))
      return child
    },
  ],
])('if a process cannot be started, every job waiting for one fails: %s', async (_, failing) => {
  let isFull = true
  const { run } = oddJobs({ start: () => (isFull ? failing() : start()) })
  // When `start` throws, each call fails on its own attempt. With the "error" event, the second
  // job waits behind the first; dropping the first worker starts another, whose error then fails
  // the second job.
  const asked = await Promise.allSettled([run('echo', 1), run('echo', 2)])
  expect(asked).toMatchObject([{ reason: { message: 'No room' } }, { reason: { message: 'No room' } }])
  isFull = false
  expect(await run('echo', 'next')).toBe('next')
})
