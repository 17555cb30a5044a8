/*
 * Tests `runBash` with made-up shells, so that output length, failures and slow endings can be set
 * exactly.
 */
import { expect, test } from 'vitest'
import { RUN_BASH_STREAM_LIMIT, runBash } from './run-bash.ts'

/**
 * Builds a shell whose `exec` answers with success and no output, except for what the test's
 * function returns. That function gets the signal, so it can react to a stop.
 */
const shellOf = (exec: (signal: AbortSignal | undefined) => Promise<{ stdout?: string; exitCode?: number }>) => ({
  exec: async (_: string, { signal }: { signal?: AbortSignal } = {}) => ({
    exitCode: 0,
    stdout: '',
    stderr: '',
    commands: [],
    ...(await exec(signal)),
  }),
})
const run = (given: Partial<Parameters<typeof runBash>[0]>, said: string[] = []) =>
  runBash({ command: 'x', openShell: () => shellOf(async () => ({})), timeoutMs: 1000, warn: (words) => void said.push(words), ...given })

test('output is cut after the limit, not at it', async () => {
  const outputOf = (length: number) => run({ openShell: () => shellOf(async () => ({ stdout: 'a'.repeat(length) })) })
  expect(await outputOf(RUN_BASH_STREAM_LIMIT)).toMatchObject({ exitCode: 0, truncated: false })
  const cut = await outputOf(RUN_BASH_STREAM_LIMIT + 1)
  expect([cut.truncated, cut.stdout.length]).toEqual([true, RUN_BASH_STREAM_LIMIT])
})

test('a failure is the answer, unless the caller stopped the command', async () => {
  const failing = shellOf(async () => {
    throw new Error('no such folder')
  })
  expect(await run({ openShell: () => failing })).toMatchObject({ exitCode: 1, stderr: 'no such folder', stdout: '', truncated: false })
  // The signal is aborted before the start, so the same error is now thrown and not turned into an
  // answer.
  await expect(run({ openShell: () => failing, signal: AbortSignal.abort() })).rejects.toThrow('no such folder')
})

test('a command that does not stop in time is reported once', async () => {
  const said: string[] = []
  const { promise: late, resolve: end } = Promise.withResolvers<void>()
  const running = run({ overdueMs: 10, openShell: () => shellOf(() => late.then(() => ({}))), timeoutMs: 10 }, said)
  // The report is due after 10 + 10 ms. Both times round to 0 seconds in its words.
  await expect.poll(() => said).toEqual(['Debug shell command still running 0s after its 0s timeout'])
  end()
  await running
  // This shell ends as soon as the timeout aborts it, which is before the report is due.
  const stopping = shellOf(async (signal) => {
    await new Promise((resolve) => signal?.addEventListener('abort', resolve))
    return { exitCode: 130 }
  })
  expect((await run({ overdueMs: 20, openShell: () => stopping, timeoutMs: 5 }, said)).exitCode).toBe(130)
  // The report would have come at 5 + 20 = 25 ms. Waiting 40 ms more proves that its timer was
  // cleared, so the one message is still the first command's.
  await new Promise((resolve) => setTimeout(resolve, 40))
  expect(said).toHaveLength(1)
})
