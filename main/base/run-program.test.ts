/*
 * Runs real Node and shell processes through `runProgram` and checks the outcome it resolves with:
 * exit code or signal, both outputs, and the flags for timeout and truncation. The `node` helper
 * runs a script in the current Node binary with a limit of ten seconds, which a test can override.
 * Where a test must see what happens outside the outcome, its processes write their ids or a
 * marker file to a temporary folder that the whole file shares, so file names must differ between
 * tests.
 */
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { constants, getPriority, tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { runProgram } from './run-program.ts'

const node = (script: string, options: Partial<Parameters<typeof runProgram>[2]> = {}) =>
  runProgram(process.execPath, ['-e', script], { timeoutMs: 10_000, ...options })
const folder = mkdtempSync(path.join(tmpdir(), 'run-program-'))

async function isGone(pid: number) {
  for (let tries = 0; tries < 40; tries++) {
    try {
      // Signal 0 delivers nothing and only checks that the process exists. Once it doesn't, the
      // call throws and the `catch` answers true.
      process.kill(pid, 0)
      // Where nothing collects it, a killed orphan stays as a zombie.
      if (process.platform === 'linux' && / Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))) return true
    } catch {
      return true
    }
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
  return false
}

test('a program gets its input, and returns its exit code and both outputs', async () => {
  const script = `process.stdin.on('data', (text) => { process.stdout.write('got ' + text); process.stderr.write('über'); process.exitCode = 3 })`
  expect(await node(script, { input: 'words' })).toEqual({
    code: 3,
    signal: null,
    stdout: 'got words',
    stderr: 'über',
    timedOut: false,
    truncated: false,
  })
  // The empty script ends without reading this large input, so writing it may fail, which must not
  // spoil the exit code.
  expect((await node('', { input: 'x'.repeat(1_000_000) })).code).toBe(0)
})

test('a background program leaves the processor to others', async () => {
  // The priority is lowered only after the program has started, so the script waits 300 ms before
  // it reads its own.
  const script = 'setTimeout(() => console.log(os.getPriority()), 300)'
  const [before, behind] = await Promise.all([node(script), node(script, { inBackground: true })])
  expect([Number(before.stdout), Number(behind.stdout)]).toEqual([getPriority(), constants.priority.PRIORITY_LOW])
})

test('endless output is limited, and the program is ended at its time limit', async () => {
  const result = await runProgram('sh', ['-c', 'yes ä'], { timeoutMs: 300, maxOutputBytes: 1000 })
  expect(result).toMatchObject({ code: null, timedOut: true, truncated: true })
  // Each line takes 3 bytes, so 333 lines make 999. Byte 1000 is the first half of another `ä`,
  // which is dropped.
  expect(result.stdout).toBe('ä\n'.repeat(333))
})

test('a program that ignores its signal is ended together with its child processes', async () => {
  const pids = path.join(folder, 'pids')
  // Both shells ignore SIGTERM, so only the later SIGKILL to the process group ends them. `$!` is
  // the background shell and `$$` the outer one.
  const result = await runProgram('sh', ['-c', `trap '' TERM; (trap '' TERM; sleep 60) & echo $! $$ > ${pids}; sleep 60; sleep 60`], {
    timeoutMs: 200,
  })
  expect(result).toMatchObject({ signal: 'SIGKILL', timedOut: true })
  for (const pid of readFileSync(pids, 'utf8').trim().split(' ')) expect(await isGone(Number(pid))).toBe(true)
})

test('a program’s last output is read, even if this process was busy', async () => {
  // Blocks this thread for 500 ms. Meanwhile `last` arrives after about 100 ms and the 300 ms wait
  // for open output runs out, so both are due when the event loop continues.
  const holdUp = () => void Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 500)
  const result = await runProgram('sh', ['-c', '(sleep 0.1; echo last) &'], {
    timeoutMs: 10_000,
    started: (program) => void program.once('exit', holdUp),
  })
  expect(result.stdout).toBe('last\n')
})

test('child processes left by a program do not delay its result, and are not killed by it', async () => {
  const [go, mark] = [path.join(folder, 'go-on'), path.join(folder, 'still-there')]
  // The background loop keeps the output open until `go` exists. It then writes to that output
  // before it creates `mark`, so a closed pipe would show as a missing file.
  const left = `(until [ -e ${go} ]; do sleep 0.05; done; echo late; echo yes > ${mark}) & echo started`
  const result = await runProgram('sh', ['-c', left], { timeoutMs: 10_000 })
  expect(result).toMatchObject({ code: 0, stdout: 'started\n', timedOut: false })
  writeFileSync(go, '')
  await expect.poll(() => existsSync(mark), { timeout: 5000 }).toBe(true)
})

// The last column is the expected `notFound`. A missing working folder gives the same error code
// as a missing program, so it must not count as one.
test.each([
  ['a missing program', 'no-such-program-here', {}, true],
  ['a missing folder', 'sh', { cwd: path.join(folder, 'none') }, undefined],
  ['a program that may not be run', folder, {}, true],
  ['an impossible name', 'a\0b', {}, undefined],
  ['an end before the start', 'sh', { signal: AbortSignal.abort() }, undefined],
])('%s is returned, not thrown', async (_name, program, options, notFound) => {
  const result = await runProgram(program, [], { timeoutMs: 1000, ...options })
  expect(result).toMatchObject({ code: null, stdout: '', timedOut: false })
  expect(result.notFound).toBe(notFound)
  expect(result.stderr).not.toBe('')
})

test('aborting ends the program', async () => {
  const stop = new AbortController()
  setTimeout(() => stop.abort(), 100)
  // An abort ends the program without passing through the time limit's timer, so `timedOut` stays
  // false.
  expect(await node('setInterval(() => {}, 1000)', { signal: stop.signal })).toMatchObject({ signal: 'SIGTERM', timedOut: false })
})
