import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { withinCall } from '../../base/turns/call-context.ts'
import { jobOwning, type Job } from './job-owning.ts'
import { parseProcStat, parsePsTable, readProcessTable, type ProcessRow } from './process-table.ts'
import { terminateProcess, terminateSubprocessTree, watchSubprocessTree } from './process-trees.ts'
import { groupIsAlive, processExists, signalProcess } from './signals.ts'

/** Starts a shell in its own process group, and waits until it is ready. */
async function start(script: string, [file, ...args]: string[] = ['sh']) {
  const child = spawn(file, [...args, '-c', script], { detached: true, stdio: ['ignore', 'pipe', 'ignore'] })
  let said = ''
  child.stdout.on('data', (text) => (said += String(text)))
  await once(child.stdout, 'data')
  return { pid: child.pid!, said: () => said }
}

test('a program that ignores the request to end is killed with all its child processes', async () => {
  const { pid } = await start('trap "" TERM; sleep 99 & echo ready; sleep 99')
  expect(await terminateSubprocessTree(pid)).toBe(true)
  expect([...(await readProcessTable())!.values()].filter((row) => row.pgid === pid && !row.isZombie)).toEqual([])
  expect(await terminateSubprocessTree(pid)).toBe(true)
})

test('child processes in their own group end with their program', async () => {
  const { pid, said } = await start('setsid sh -c "echo \\$\\$; exec sleep 99" & wait')
  const inner = Number(said())
  expect(await terminateSubprocessTree(pid)).toBe(true)
  expect(processExists(inner)).toBe(false)
})

test('a sandboxed program can clean up when it is asked to end', async (context) => {
  const sandbox = ['bwrap', '--dev-bind', '/', '/', '--unshare-user', '--unshare-pid', '--die-with-parent', '--proc', '/proc', 'sh']
  const trial = spawn(sandbox[0], [...sandbox.slice(1), '-c', 'true'], { stdio: 'ignore' })
  const works = await new Promise((resolve) => trial.on('error', () => resolve(false)).on('exit', (code) => resolve(code === 0)))
  if (!works) return context.skip()
  const { pid, said } = await start('trap "echo saved; exit 0" TERM; echo ready; while :; do sleep 0.05; done', sandbox)
  expect(await terminateSubprocessTree(pid)).toBe(true)
  await expect.poll(said).toBe('ready\nsaved\n')
})

test('one process ends without affecting the others', async () => {
  const { pid, said } = await start('sleep 99 & echo $!; wait; sleep 99')
  const sleeper = Number(said())
  expect(await terminateProcess(sleeper)).toBe(true)
  expect([processExists(sleeper), processExists(pid)]).toEqual([false, true])
  await terminateSubprocessTree(pid)
})

test('process numbers that mean "everybody" are never signalled', () => {
  expect([0, 1, -1, Number.NaN].map((pid) => signalProcess(pid, 'SIGTERM'))).toEqual([false, false, false, false])
})

test('an abort ends all processes of a launch, and the run’s listener is told', async () => {
  const { pid } = await start('echo ready; sleep 99')
  const told: string[] = []
  const listener = { started: (id: number) => told.push(`started ${id}`), settled: (id: number) => told.push(`settled ${id}`) }
  const settle = withinCall({ treeListener: listener as never }, () => watchSubprocessTree({ pid, signal: AbortSignal.abort() }))
  await settle()
  expect(await groupIsAlive(pid)).toBe(false)
  expect(told).toEqual([`started ${pid}`, `settled ${pid}`])
})

test('process lists are read in the system’s format', () => {
  expect([...parsePsTable('  1 0 1\n 20  1 20\nnonsense\n').keys()]).toEqual([1, 20])
  expect(parseProcStat('42 (a) (b c) S 7 40 1')).toMatchObject({ pid: 42, ppid: 7, pgid: 40, name: 'a) (b c' })
  expect(parseProcStat('42 (a')).toBeUndefined()
})

const job = (id: string | undefined, running: number[], ended: number[] = []): Job => ({
  id,
  running: new Set(running),
  ended: new Set(ended),
})
const table = (...rows: [pid: number, ppid: number, pgid: number][]) =>
  new Map(rows.map(([pid, ppid, pgid]): [number, ProcessRow] => [pid, { pid, ppid, pgid }]))
test.each([
  ['the program itself, also without a table', 10, undefined, 'bg_1'],
  ['another process without a table', 11, undefined, undefined],
  ['a grandchild in a group of its own', 12, table([12, 11, 12], [11, 10, 10], [10, 5, 10]), 'bg_1'],
  ['a daemon in the group of a program that ended', 21, table([21, 1, 20]), 'bg_2'],
  ['a process in a group whose number was given out again', 21, table([21, 1, 20], [20, 1, 20]), undefined],
  ['a stranger', 99, table([99, 1, 99]), undefined],
  [
    'a chain longer than is followed',
    1000,
    table(...Array.from({ length: 900 }, (_row, at) => [1000 - at, 999 - at, 5000] as [number, number, number])),
    undefined,
  ],
])('the owner of a process: %s', (_case, pid, processes, owner) => {
  expect(jobOwning(pid, [job('bg_1', [10]), job('bg_2', [], [20])], processes)?.id).toBe(owner)
})
