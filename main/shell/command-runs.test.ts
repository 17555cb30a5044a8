import { expect, test } from 'vitest'
import type { ShellCommandResult } from './contracts.ts'
import { CommandRuns, CUT_OFF_STATUS, currentCommandRuns, recordProgramStart, runDispatched, withCommandRuns } from './command-runs.ts'

const result = (exitCode: number, stderr = ''): ShellCommandResult => ({ exitCode, stdout: '', stderr })
const program = { program: '/usr/bin/rg', sandbox: 'bwrap' } as const

test('a call reports which implementation ran each command, and its last error', async () => {
  const runs = new CommandRuns()
  await withCommandRuns(runs, async () => {
    const search = (answer: ShellCommandResult) =>
      runDispatched('rg', 'bundled', async () => {
        recordProgramStart(program.program, program.sandbox)
        return answer
      })
    await search(result(0))
    await search(result(CUT_OFF_STATUS))
    await search(result(2, `${'x'.repeat(5000)} bad pattern`))
    await runDispatched('jobs', 'tesselwick', async () => result(0))
    await expect(runDispatched('du', 'tesselwick', () => Promise.reject(new Error('broke')))).rejects.toThrow('broke')
  })
  expect(runs.rows()).toEqual([
    { name: 'rg', source: 'bundled', ...program, count: 3, failed: 1, exitCode: 2, stderr: expect.stringMatching(/^x{1988} bad pattern$/) },
    { name: 'jobs', source: 'tesselwick', count: 1 },
    { name: 'du', source: 'tesselwick', count: 1, failed: 1, exitCode: 1, stderr: 'broke' },
  ])
  expect(currentCommandRuns()).toBeUndefined()
})

test('a stage of a pipeline is judged once its program has ended', async () => {
  const runs = new CommandRuns()
  const stage = await withCommandRuns(runs, () =>
    runDispatched('cat', 'path', async () => ({
      ...result(0),
      pipeHandoff: { token: 'one', settle: async () => result(3, 'late') },
    })),
  )
  expect(runs.rows()).toEqual([{ name: 'cat', source: 'path', count: 1 }])
  await stage.pipeHandoff?.settle()
  expect(runs.rows()).toMatchObject([{ failed: 1, exitCode: 3, stderr: 'late' }])
})

test('the worker’s rows are combined with this thread’s, and simultaneous calls never mix', async () => {
  let news = 0
  const [one, other] = [new CommandRuns(() => news++), new CommandRuns()]
  const run = (name: string) => runDispatched(name, 'tesselwick', async () => result(0))
  await Promise.all([
    withCommandRuns(one, async () => [await run('a'), await run('a'), await run('b')]),
    withCommandRuns(other, async () => [await run('c')]),
  ])
  one.setRemote([{ name: 'z', source: 'path', count: 1 }])
  one.setRemote([{ name: 'a', source: 'tesselwick', count: 2, failed: 1, exitCode: 4 }])
  expect(news).toBe(2)
  expect(one.rows()).toEqual([
    { name: 'a', source: 'tesselwick', count: 4, failed: 1, exitCode: 4 },
    { name: 'b', source: 'tesselwick', count: 1 },
  ])
  expect(other.rows()).toEqual([{ name: 'c', source: 'tesselwick', count: 1 }])
  for (let index = 0; index < 100; index++) other.record({ name: `n${index}`, source: 'path' })
  expect(other.rows()).toHaveLength(64)
})
