/*
 * Checks how a process is recognized again by its mark, and how lock files build on that to tell a
 * live holder from one that has ended. What other systems report is passed in as text, while the
 * lock tests use real processes and files. Those files lie in a folder that is made anew before
 * each test and removed after it.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, existsSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { lockHolder, takeLockFile, withLockFile } from './lock-file.ts'
import { executableNameOf, isProcessAlive, processMark, runningPid } from './running-process.ts'

let folder = ''
beforeEach(() => {
  folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'processes-')))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('a mark is valid for the process that it was made for, and not for a later one with that id', () => {
  const mark = processMark()
  expect(runningPid(mark)).toBe(process.pid)
  // The id is right but the rest of the mark has an extra digit, so a running process with that id
  // isn't enough.
  expect(runningPid(`${process.pid}\n${mark.split('\n')[1]}0`)).toBeUndefined()
  // Earlier builds didn't record the start time, so the program's name decides.
  expect(runningPid(String(process.pid))).toBe(process.pid)
  for (const text of ['', '0', '-1', 'damaged', '999999999']) expect(runningPid(text)).toBeUndefined()
})

test.runIf(process.platform === 'linux')('a process that has ended is not alive, even if its parent never collects it', async () => {
  // The shell prints the id of its background `sleep` and then becomes another `sleep`, which
  // never collects its child. Once killed, the child keeps its id as a zombie, so asking whether
  // the id exists would still say yes.
  const parent = spawn('sh', ['-c', 'sleep 60 & echo $!; exec sleep 60'])
  onTestFinished(() => void parent.kill())
  const pid = Number(await once(parent.stdout, 'data'))
  expect(isProcessAlive(pid)).toBe(true)
  process.kill(pid)
  await expect.poll(() => isProcessAlive(pid)).toBe(false)
})

test('the start of a process, as each system reports it', () => {
  const startedAt = Date.UTC(2026, 2, 4, 9, 5, 7)
  // The reports are a second later and 88 ms earlier than `startedAt`, and both must still match.
  // A mark from a minute earlier must not.
  const told = { darwin: 'Wed Mar  4 09:05:08 2026\n', win32: '2026-03-04T09:05:06.9120000Z\r\n' }
  for (const platform of ['darwin', 'win32'] as const) {
    const ask = () => told[platform]
    const mark = processMark(process.pid, startedAt, { platform, ask })
    expect(runningPid(mark, { platform, ask })).toBe(process.pid)
    expect(runningPid(processMark(process.pid, startedAt - 60_000, { platform, ask }), { platform, ask })).toBeUndefined()
  }
})

test('the program of a process, as each system reports it', () => {
  const ask = (output: string) => () => output
  const row = '"Tesselwick.exe","12","Console","1","9 K"\r\n'
  expect(executableNameOf(12, { platform: 'win32', ask: ask(row) })).toBe('Tesselwick.exe')
  expect(executableNameOf(13, { platform: 'win32', ask: ask('INFO: No tasks are running.\r\n') })).toBe('')
  expect(executableNameOf(12, { platform: 'darwin', ask: ask('/Applications/T.app/Contents/MacOS/T\n') })).toBe('T')
  // Linux adds “ (deleted)” to the link when the program's file has been removed, as an update may
  // do.
  expect(executableNameOf(12, { platform: 'linux', readLink: ask('/opt/t/tesselwick (deleted)') })).toBe('tesselwick')
  expect(executableNameOf(999_999_999)).toBeUndefined()
  expect(executableNameOf(process.pid)).toBe(path.basename(process.execPath))
})

test('a lock is valid exactly as long as its owner runs, and a copied one is not valid', async () => {
  const file = path.join(folder, 'a.lock')
  const module = JSON.stringify(path.join(import.meta.dirname, 'lock-file.ts'))
  // The interval keeps the process alive, and “taken” is printed only after the lock was tried, so
  // the test can wait for that output.
  const script = `import { takeLockFile } from ${module}
    takeLockFile(${JSON.stringify(file)}); console.log('taken'); setInterval(() => {}, 1000)`
  const other = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: ['ignore', 'pipe', 'inherit'] })
  try {
    await once(other.stdout, 'data')
    expect([takeLockFile(file), lockHolder(file)]).toEqual([undefined, other.pid])
    // The copy still names the place of the original, so it doesn't count although its holder is
    // running.
    cpSync(file, path.join(folder, 'copy/a.lock'))
    expect(lockHolder(path.join(folder, 'copy/a.lock'))).toBeUndefined()
  } finally {
    // SIGKILL leaves no time to release, so the file stays behind and the next call has to take it
    // over.
    other.kill('SIGKILL')
    await once(other, 'exit')
  }
  const held = takeLockFile(file)
  expect(lockHolder(file)).toBe(process.pid)
  held?.release()
  expect(existsSync(file)).toBe(false)
})

test('an owner that was killed before it could write its name blocks nobody', () => {
  const file = path.join(folder, 'a.lock')
  writeFileSync(file, '')
  const startedAt = performance.now()
  const wait = { waitMs: 10_000, lookEveryMs: 10 }
  // The outer call waits until the empty file is 250 ms old and then takes it over. The inner one
  // finds that its own process holds the lock and runs at once; if it waited, it would take the
  // full 10 seconds and miss the limit below.
  const holder = withLockFile(file, wait, () => withLockFile(file, wait, () => readFileSync(file, 'utf8')))
  expect(holder.split('\n')[0]).toBe(String(process.pid))
  expect(performance.now() - startedAt).toBeLessThan(3000)
})
