/*
 * Checks how programs that outlive their command or their app are found again and ended. Real
 * processes cover apps that were killed, process ids that were reused and the lookup by journal,
 * while a made-up process list covers the Mac format. The notes that runs leave in the user-data
 * folder decide what a later start may end, so several tests write or inspect that folder.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { processMark } from '@tesselwick/shared/processes/running-process.ts'
import { expect, onTestFinished, test } from 'vitest'
import { processExists } from '../signals.ts'
import { endProgramsOfKilledRuns } from './end-left-programs.ts'
import { readMarkedPrograms } from './marked-programs.ts'
import { PROGRAM_VARIABLE, programNotesDir } from './program-marks.ts'
import { programsEnded, programsOf } from './programs-of-journal.ts'

/**
 * Call it only while a test is running, since it registers the removal of the folder with that
 * test.
 */
function newFolder() {
  const folder = mkdtempSync(path.join(tmpdir(), 'left-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

test('whenever the app is killed, the next start ends everything that its programs left running', async () => {
  const userDataDir = newFolder()
  // No other program sleeps for exactly this long.
  const seconds = String(3600 + process.pid / 1e7)
  // The anchor skips shells that merely mention the sleep in their script. With process id 12345,
  // the duration is 3600.0012345.
  const sleepers = () => spawnSync('pgrep', ['-f', `^(/bin/)?sleep ${seconds}`], { encoding: 'utf8' }).stdout
  // The app starts another program about every 5 ms, so the three delays kill it at different
  // stages. All three share one folder, and the single cleanup below must deal with every run.
  for (const afterMs of [0, 7, 40]) {
    const app = spawn(process.execPath, [path.join(import.meta.dirname, 'killed-app.fixture.ts'), userDataDir, seconds], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    await once(app.stdout, 'data')
    await wait(afterMs)
    // SIGKILL can't be caught, so the app has no chance to end its programs itself.
    app.kill('SIGKILL')
    await once(app, 'exit')
  }
  // Without this check, the test would also pass if nothing had been left running.
  expect(sleepers()).not.toBe('')
  await endProgramsOfKilledRuns(userDataDir)
  expect(readdirSync(programNotesDir(userDataDir))).toEqual([])
  expect(sleepers()).toBe('')
}, 60_000)

test('another process with the id of a recorded program is left alone, and so are the programs of a running app', async () => {
  const userDataDir = newFolder()
  const other = spawn('sleep', ['99'], { detached: true })
  onTestFinished(() => void other.kill())
  await once(other, 'spawn')
  const note = (run: string, name: string, text: string) => {
    mkdirSync(path.join(programNotesDir(userDataDir), run), { recursive: true })
    writeFileSync(path.join(programNotesDir(userDataDir), run, name), text)
  }
  // No process has a number this high, so this run counts as one whose app is gone.
  note('killed', 'app', '999999999')
  // The added 0 makes the mark differ from the real one, as if the note were about an earlier
  // process with the same id.
  note('killed', String(other.pid), `${processMark(other.pid)}0`)
  // Without an argument the mark is that of the test process, which is alive, so this run must be
  // skipped.
  note('running', 'app', processMark())
  note('running', String(other.pid), processMark(other.pid))
  await endProgramsOfKilledRuns(userDataDir)
  expect(processExists(other.pid!)).toBe(true)
  // The note of the killed run is removed even though its process was spared.
  expect(readdirSync(programNotesDir(userDataDir))).toEqual(['running'])
})

test('on a Mac, the environment follows a command’s arguments, and child processes follow their parents', async () => {
  // The columns start with process id, parent and group. Process 10 carries the variable itself;
  // 11 lacks it but belongs to the same run through its parent 10. Process 12 has neither, and 13
  // is a zombie without an environment. Each expected command stops before the first assignment,
  // so "server --port 80 HOME=/nowhere" becomes "server --port 80".
  const listed = [
    '  10     1    10 Ss   /bin/sh -c server PATH=/bin TESSELWICK_PROGRAM=run-1/ses_1 HOME=/Users/me',
    '  11    10    11 S    server --port 80 HOME=/nowhere',
    '  12     1    12 S    Finder HOME=/Users/me',
    '  13     1    13 Z    (sh)',
  ].join('\n')
  // Stands in for the real listing command, so the Mac case can be tested on other platforms.
  const run = async () => ({ code: 0, signal: null, stdout: listed, stderr: '', timedOut: false, truncated: false })
  expect(await readMarkedPrograms({ platform: 'darwin', run })).toMatchObject([
    { pid: 10, run: 'run-1', sessionId: 'ses_1', command: '/bin/sh -c server' },
    { pid: 11, run: 'run-1', sessionId: 'ses_1', command: 'server --port 80' },
  ])
})

test('what still runs for a journal is known, also whether it is a server, and when it ends', async () => {
  // Other tests run programs at the same time.
  const journal = `ses_1-${process.pid}`
  const start = (script: string, call: string) => {
    const env = { ...process.env, [PROGRAM_VARIABLE]: `run/ses_1/${journal}/${call}` }
    const child = spawn(process.execPath, ['-e', script], { detached: true, env, stdio: ['ignore', 'pipe', 'inherit'] })
    onTestFinished(() => void child.kill('SIGKILL'))
    // Each script prints only once it is ready, so the server is already listening when this
    // resolves.
    return once(child.stdout, 'data').then(() => child)
  }
  const server = await start("require('http').createServer().listen(0, '127.0.0.1', () => console.log(1))", 'one')
  const other = await start('setInterval(() => {}, 1000); console.log(1)', 'two')
  expect((await programsOf(journal)).toSorted((one, two) => one.pid - two.pid)).toEqual([
    expect.objectContaining({ pid: server.pid, call: 'one', isServer: true }),
    expect.objectContaining({ pid: other.pid, call: 'two', isServer: false }),
  ])
  // A journal whose name merely begins with the same text must not match.
  expect(await programsOf(`${journal}-b`)).toEqual([])
  // Begins waiting while both programs still run, and is awaited only after both were told to end.
  const ended = programsEnded(journal)
  server.kill()
  other.kill()
  await ended
})
