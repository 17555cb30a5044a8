/*
 * Checks how a start finds out the way the previous run ended, and what it reports. The first
 * tests write session markers, freeze markers and dumps by hand; a later one runs real processes
 * that crash, freeze or are killed. After that, the stored problems are sent. The tests share one
 * user data folder, the list of logged lines and the store of pending problems, so they clear what
 * they leave behind or empty the store before they begin.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { processMark } from '@tesselwick/shared/processes/running-process.ts'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import type { ExceptionEvent } from '../../../src/shared/problem-reports/exception-event.ts'
import { addLogTransport } from '../../base/logger.ts'
import { setCaptureEnvironment } from '../exceptions/environment.ts'
import { buildMainExceptionEvent } from '../exceptions/capture.ts'
import { listPendingProblems, writePendingProblems } from '../pending-problems/problems-store.ts'
import { sendPendingAutomatically } from '../pending-problems/send-automatically.ts'
import { freezeMarkerIn, writeFreezeMarker } from '../watches/freeze-marker.ts'
import { reportNewCrashDumps } from './crash-dumps.ts'
import { reportPreviousFreeze } from './report-last-session.ts'
import { recordEndedSession, type EndedSessionSummary } from './record-ended-session.ts'
import { reportLastSession } from './report-last-session.ts'
import { noteEndedBy, readSessionMarker, removeOwnMarker, reportUncleanExit, takeEndedSession } from './session-marker.ts'

const app = { channel: 'stable', flavor: 'local', packaged: true, version: '2.0.0' }
const userDataDir = mkdtempSync(path.join(tmpdir(), 'session-'))
setCaptureEnvironment({ userDataDir, app })
const lines: string[] = []
addLogTransport({ name: 'test', level: 'info', write: ({ data }) => void lines.push(data.map(String).join(' ')) })
beforeEach(() => void lines.splice(0))

const STARTED = '2026-05-04T10:00:00.000Z'
/**
 * Two hours after the session started. The default boot time, 08:00, is before both, so by default
 * a restart of the computer doesn't explain the ending.
 */
const LATER = Date.parse('2026-05-04T12:00:00.000Z')

/** Returns how a start interprets the marker that it finds. */
function start(marker: object | string, { bootedAt = '2026-05-04T08:00:00.000Z', now = LATER } = {}) {
  const folder = mkdtempSync(path.join(tmpdir(), 'session-'))
  const file = path.join(folder, 'session.json')
  // A string is written as it is, for damaged or copied markers. An object is laid over the marker
  // of a process that no longer runs.
  writeFileSync(
    file,
    typeof marker === 'string' ? marker : JSON.stringify({ pid: 99_999_999, startedAt: STARTED, version: '1.0.0', ...marker }),
  )
  const learned = reportUncleanExit({ folder, bootedAt: () => Date.parse(bootedAt), now: () => now, version: '2.0.0' })
  // The order matters: the first call takes the ended session, so `again` must find nothing.
  // Taking the lines out keeps several starts in one test apart.
  return { ...learned, ended: takeEndedSession(folder), again: takeEndedSession(folder), file, said: lines.splice(0) }
}

test('the previous session’s marker says how it ended', () => {
  const crashed = start({})
  expect(crashed).toMatchObject({ unclean: true, previousPid: 99_999_999, previousVersion: '1.0.0', again: undefined })
  expect(crashed.ended).toMatchObject({ pid: 99_999_999, version: '1.0.0' })
  expect(crashed.said).toEqual([
    `Previous session (1.0.0, started ${STARTED}) did not exit cleanly: it was force-quit, stopped responding, or crashed.`,
  ])
  expect(readSessionMarker(crashed.file)).toMatchObject({ pid: process.pid, startedAt: new Date(LATER).toISOString(), version: '2.0.0' })

  // This takes no folder and writes to the marker of the latest start, so it has to come before
  // the next `start`.
  noteEndedBy('SIGTERM')
  // The marker names this process, which still runs. With the id exchanged, it reads as the marker
  // of one that has ended.
  expect(start(readFileSync(crashed.file, 'utf8').replaceAll(String(process.pid), '99999999'))).toMatchObject({
    unclean: false,
    said: [`Previous session (2.0.0, started ${new Date(LATER).toISOString()}) was ended by the system (SIGTERM) while it quit.`],
  })
  expect(start('torn')).toMatchObject({ unclean: true, previousPid: undefined })
  // A power cut can damage the marker too.
  expect(start('', { bootedAt: '2090-01-01T00:00:00.000Z' })).toMatchObject({ unclean: false, ended: undefined })
})

test('a crash is recognised even if another process has the last session’s id now', async () => {
  const other = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'])
  onTestFinished(() => void other.kill())
  await new Promise((resolve) => other.once('spawn', resolve))
  // Tells processes with the same id apart. Raising its last digit by one, with 9 becoming 0,
  // gives the mark of a different process.
  const mark = processMark(other.pid)

  // Another running instance of the app.
  const beside = start({ pid: other.pid, process: mark })
  expect(beside).toMatchObject({ unclean: false, said: [] })
  // The marker of a running instance must stay, or that instance's own crash would go unnoticed
  // later.
  expect(readSessionMarker(beside.file)?.pid).toBe(other.pid)
  // The process id belonged to an earlier instance.
  expect(start({ pid: other.pid, process: mark.replace(/\d$/, (digit) => String((Number(digit) + 1) % 10)) })).toMatchObject({
    unclean: true,
  })
  // The same after the computer has restarted.
  const restarted = start({ pid: other.pid }, { bootedAt: '2026-05-04T11:00:00.000Z' })
  // The session started at 10:00 and the computer at 11:00, so the process that has the id now
  // can't be the session's.
  expect(restarted).toMatchObject({ unclean: false, said: [`Previous session (1.0.0, started ${STARTED}) ended with the computer.`] })
  expect(readSessionMarker(restarted.file)?.pid).toBe(process.pid)
  const file = freezeMarkerIn(userDataDir)
  // `FREEZE` is declared further down, which works because tests run after the whole module has
  // been evaluated.
  writeFreezeMarker(file, { ...FREEZE, pid: other.pid!, process: mark, version: '1.0.0' })
  expect([reportPreviousFreeze(file, other.pid), existsSync(file)]).toEqual([undefined, true])
  // Later tests use the same folder and would take this for a freeze of their own.
  rmSync(file)
  // In a container, every run can have the same id.
  expect(start({ pid: process.pid, process: `${process.pid}\n1` })).toMatchObject({ unclean: true })
})

test('crash dumps are reported once, even if the clock was set back', () => {
  const ownDir = mkdtempSync(path.join(tmpdir(), 'dumps-'))
  const dump = path.join(ownDir, 'report.1.json')
  writeFileSync(dump, '{}')
  utimesSync(dump, 1, 1)
  // The noted time is ahead of the clock and is therefore ignored, so the dump, dated 1000 ms
  // after the epoch, is newer than 0 and counts. Then 1000 is noted, and as 1000 > 1000 is false,
  // the second call finds nothing.
  writeFileSync(path.join(ownDir, 'dumps-reported'), String(Date.now() + 1e9))
  const tell = () => reportNewCrashDumps({ browserDir: ownDir, ownDir })
  expect([tell(), tell()]).toEqual([1, 0])
})

test.runIf(process.platform === 'linux')('a changed clock neither hides a crash nor makes a restart of the computer look like one', () => {
  const mark = processMark().replace(/\d+$/, '1')
  const earlierBoot = mark.replace(/\n\w+/, '\n00000000')
  // The boot time alone would say that the computer had restarted, but the mark still belongs to
  // the current boot, so this was a crash.
  expect(start({ process: mark }, { bootedAt: '2026-05-04T11:00:00.000Z' })).toMatchObject({ unclean: true })
  // Here the boot time precedes the session, yet the mark comes from another boot, so the session
  // ended with the computer.
  expect(start({ process: earlierBoot })).toMatchObject({ unclean: false })
})

const FREEZE = { cpu: { system: 0, user: 99 }, frozenMs: 12_000, startedAt: LATER }
/**
 * "TypeError: " and the 285 letters make 296 characters, so a title cut at 300 ends within the
 * name. The expected "[nam" shows that names are removed before the cut; the other way round, four
 * letters of the name would remain.
 */
const crash = (): ExceptionEvent => buildMainExceptionEvent(new TypeError(`${'x'.repeat(285)}Nora Reed left`))

// A row without an expected problem must store none. The rows also fix which cause wins: a fatal
// error with its dump before a freeze, a freeze before a crash record, and a crash record before a
// dump alone.
test.each<[string, Partial<EndedSessionSummary>, expected?: object]>([
  ['got to exit', { unclean: false, dumps: 1, crashRecord: crash() }],
  ['was ended in development', {}],
  [
    'froze and then threw',
    { freeze: FREEZE, crashRecord: crash() },
    {
      kind: 'hang',
      title: 'Tesselwick stopped responding',
      details: expect.stringMatching(/^stopped responding, .* 12 seconds.*\nfrozenSince: 2026-05-04T12:00:00.000Z$/),
    },
  ],
  [
    'threw',
    { crashRecord: crash(), dumps: 1 },
    { kind: 'crash', title: `TypeError: ${'x'.repeat(285)}[nam`, details: 'crashed after an uncaught error' },
  ],
  [
    'ran out of memory',
    { dumps: 1, freeze: FREEZE, fatalError: 'heap out of memory' },
    {
      title: 'Tesselwick quit unexpectedly',
      details: expect.stringMatching(/^crashed \(1 crash dump kept on this .*\)\nfrozenSince: .*\nfatalError: heap out of memory$/),
    },
  ],
  ['left two dumps', { dumps: 2 }, { details: expect.stringContaining('2 crash dumps') }],
])('a session that %s', (_, session, expected) => {
  writePendingProblems([])
  const services = {
    describeProblem: ({ ended, found = [] }: { ended?: string; found?: readonly string[] }) => ({
      details: [ended, ...found].join('\n'),
      events: [],
    }),
    redactTitle: (title: string) => title.replace('Nora Reed', '[name]'),
  }
  // The row's values come last and replace the defaults, so a row can also be a clean exit.
  const end = (endedAt: number, isPackaged = false) =>
    recordEndedSession({ unclean: true, dumps: 0, endedAt, ...session }, { ...services, isPackaged })
  end(1)
  end(2)
  // Both endings have the same cause and are merged into one problem, with the times of the first
  // and the last.
  expect(listPendingProblems()).toMatchObject(expected ? [{ ...expected, count: 2, firstAt: 1, lastAt: 2 }] : [])
  // Only the row without any evidence goes on. Such an ending is ignored in development but
  // reported for a packaged app.
  if (session.unclean === false || expected) return
  end(3, true)
  expect(listPendingProblems()).toMatchObject([{ kind: 'hang', title: "Tesselwick didn't close properly", count: 1 }])
})

/**
 * SIGKILL can't be handled, so the process gets no chance to remove its marker.
 */
const KILLED = 'process.kill(process.pid, "SIGKILL")'
const ENDINGS: [title: string, code: string][] = [
  ["Tesselwick didn't close properly", KILLED],
  ['TypeError: No such thing', 'setTimeout(() => { throw new TypeError("No such thing") })'],
  ['Tesselwick quit unexpectedly', 'for (const all = []; ; ) all.push(new Array(100_000).fill(Math.random()))'],
  [
    'Tesselwick stopped responding',
    // The watchdog's thread writes the marker while the main thread is blocked.
    `const still = new Int32Array(new SharedArrayBuffer(4))
    while (!process.getBuiltinModule('fs').existsSync('diagnostics/frozen.json')) Atomics.wait(still, 0, 0, 100)
    ${KILLED}`,
  ],
]
test.skipIf(process.platform === 'win32')(
  'the next start reports each way in which a run can end, once',
  { timeout: 120_000 },
  async () => {
    writePendingProblems([])
    /** `setUp` runs in the shell that starts the process. */
    async function run(code: string, setUp = ':') {
      // With little memory, running out of it takes a moment.
      const node = [process.execPath, '--max-old-space-size=100', path.join(import.meta.dirname, 'run.fixture.ts')]
      // The freezing script looks for its marker by a relative path, so it has to run in the user
      // data folder.
      const options = { cwd: userDataDir, stdio: 'ignore' } as const
      // The shell passes the first argument as $0 and the rest as $@. Because of `exec`, Node.js
      // replaces the shell and keeps its limits, and the exit awaited is that of Node.js itself.
      await once(spawn('sh', ['-c', `${setUp}; exec "$0" "$@"`, ...node, userDataDir, code], options), 'exit')
      // Has to come first: it reads the marker that the process left and puts this process's own
      // in its place.
      const { unclean } = reportUncleanExit()
      reportLastSession({
        browserDir: path.join(userDataDir, 'browser'),
        describeProblem: ({ ended, found = [] }) => ({ details: [ended, ...found].join('\n'), events: [] }),
        isPackaged: true,
        redactTitle: (title) => title,
      })
      // The next process must not find the marker of this one, which is still running.
      removeOwnMarker()
      return { unclean, problems: listPendingProblems().map(({ count, title }) => `${count} ${title}`) }
    }
    // No file can grow, like on a full disk. Half a marker would look like a crash.
    expect(await run('process.exit()', 'ulimit -f 0')).toEqual({ unclean: false, problems: [] })
    // Problems aren't cleared between runs, so a run that reported an earlier ending again would
    // raise a count or add an entry.
    const problems: string[] = []
    for (const [title, code] of ENDINGS) {
      problems.push(`1 ${title}`)
      expect(await run(code)).toEqual({ unclean: true, problems })
    }
    // The third ending is the one that ran out of memory. A freeze may be noted as well, so that
    // line is optional.
    expect(listPendingProblems()[2].details).toMatch(
      /^crashed \(1 crash dump kept on this \w+\)\n(frozenSince: .*\n)?fatalError: .*out of memory/,
    )
    // A file left here would make a later start report the same ending again.
    expect(readdirSync(userDataDir, { recursive: true }).filter((name) => /session|frozen|crash-record/.test(String(name)))).toEqual([])
  },
)

test('problems are only sent automatically if the person chose that and their names can be removed, and failed ones are kept', async () => {
  const problem = { kind: 'crash' as const, details: 'by Ann', count: 1, firstAt: 1, lastAt: 1 }
  writePendingProblems(['a', 'b', 'c'].map((fingerprint) => ({ ...problem, fingerprint, title: `${fingerprint} of Ann` })))
  const sent: unknown[] = []
  const send = (isOn: boolean, unknownAccount: boolean) =>
    sendPendingAutomatically({
      isOn: () => isOn,
      signedInPeople: async () => ({ people: ['Ann'], unknownAccount }),
      redactPending: (problems, [name]) => problems.map((each) => ({ ...each, title: each.title.replace(name, '[name]') })),
      async sendReport({ automatic, surface, title }) {
        // The second of three fails, which shows that the third is still sent.
        if (title.startsWith('b')) throw new Error('Not accepted')
        sent.push([automatic, surface, title])
      },
    })
  await send(false, false)
  // Sending is on, but without knowing the account, not all names could be removed. The run before
  // it, with sending off, logs nothing.
  await send(true, true)
  expect([sent, lines.splice(0)]).toEqual([[], ['Holding reports back until the account is known']])
  await send(true, false)
  expect(sent).toEqual([
    [true, 'crash', 'a of [name]'],
    [true, 'crash', 'c of [name]'],
  ])
  // Sent problems leave the store, and the refused one stays for another attempt.
  expect(listPendingProblems().map(({ fingerprint }) => fingerprint)).toEqual(['b'])
  expect(existsSync(path.join(userDataDir, 'diagnostics/pending-problems.json'))).toBe(true)
})
