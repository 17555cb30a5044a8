/*
 * Checks each step between a reach and a restricted Windows program: quoting the command line,
 * building the request, turning rules into lists of paths, reusing a policy while the disk is
 * unchanged, and judging whether the launcher restricts enough. Launcher answers are made up and
 * passed in as functions, and many cases also use an invented disk, so Windows paths are handled
 * as plain strings. The other cases work in real temporary folders. The tested modules remember
 * swept folders and finished policies between tests, so a case that depends on a first call needs
 * a new folder.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { Rule } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { NativeReach } from '../../../base/turns/call-context.ts'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../../base/workspace-config.ts'
import { createChatDisk } from '../../file-system/chat-disk.fixture.ts'
import { judgeCanary, probeTier, runInFolder, runNow, withFault, type ProgramEnded, type RunNow } from './canary.ts'
import { MXC_INLINE_LIMIT, mxcLaunch, removeOnceRead } from './launch.ts'
import { mxcPolicy, mxcPolicyFor } from './policy.ts'
import { lookAtDisk, proofHolds, recordingDisk, thisDisk, type DiskView } from './recording-disk.ts'
import { mxcRequest, quoteWindowsArg, windowsCommandLine } from './request.ts'
import { mxcState, updateRevision } from './state.ts'

/**
 * Registers its own cleanup with the running test, so it can only be called from inside one.
 */
function temporaryFolder() {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'mxc-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

// Backslashes are doubled only in front of a quote, including the closing one that quoting adds.
// So the unquoted `plain\path\` keeps its last backslash, while `C:\My Files\` gets a second one.
// Two backslashes before an inner quote become four, plus one that escapes the quote itself.
test.each([
  ['', '""'],
  ['plain\\path\\', 'plain\\path\\'],
  ['a b', '"a b"'],
  ['C:\\My Files\\', '"C:\\My Files\\\\"'],
  ['say "hi"', '"say \\"hi\\""'],
  ['a\\\\"b\\c d', '"a\\\\\\\\\\"b\\c d"'],
  ['tab\there', '"tab\there"'],
])('Windows reads %j back from %s', (arg, quoted) => {
  expect(quoteWindowsArg(arg)).toBe(quoted)
})

const NO_PATHS = { readwritePaths: [], readonlyPaths: [], deniedPaths: [], enumeratePaths: [] }

test('a program only gets the given environment', () => {
  // An undefined variable is left out, an empty one is still passed as `EMPTY=`, and a value may
  // itself contain an equals sign.
  const env = { A: '1=2', GONE: undefined, EMPTY: '' }
  const plain = mxcRequest({ commandLine: 'a.exe', env, policy: { ...NO_PATHS, deniedPaths: ['C:\\x'] } })
  expect(plain).toMatchObject({ fallback: { allowDaclMutation: false }, process: { commandLine: 'a.exe', env: ['A=1=2', 'EMPTY='] } })
  expect(plain.filesystem).toEqual({ readwritePaths: [], readonlyPaths: [], deniedPaths: ['C:\\x'] })
  // The match above ignores additional keys, so the absence of the optional parts has to be
  // checked separately.
  expect('processContainer' in plain || 'cwd' in plain.process).toBe(false)
  const policy = { ...NO_PATHS, enumeratePaths: ['C:\\Users'] }
  expect(mxcRequest({ commandLine: '', cwd: 'C:\\w', env: {}, policy })).toMatchObject({
    process: { cwd: 'C:\\w' },
    processContainer: { filesystem: { enumeratePaths: ['C:\\Users'] } },
  })
  // Verbatim arguments are joined as they are, since quoting `"x y"` again would change what
  // cmd.exe reads. Only the program's own path is still quoted.
  expect(windowsCommandLine('C:\\a b\\cmd.exe', ['/c', '"x y"'], true)).toBe('"C:\\a b\\cmd.exe" /c "x y"')
})

test('a request that is too long for a command line is in a separate file, until its program has started', async () => {
  const requestsDir = path.join(temporaryFolder(), 'requests')
  mkdirSync(requestsDir)
  // A leftover from an app that was killed while writing. Its timestamp of 0 puts it far beyond
  // the one-minute age at which leftovers are deleted.
  const forgotten = path.join(requestsDir, 'private-old.json')
  writeFileSync(forgotten, '{"half')
  utimesSync(forgotten, 0, 0)
  const launch = (env: Record<string, string>, isPrivate = false) =>
    mxcLaunch({ launcher: 'wxc-exec.exe', program: 'a.exe', args: ['b c'], env, isPrivate, policy: NO_PATHS, requestsDir })
  // Short and not private, so it returns before the requests folder is touched. The leftover file
  // is still there after this call.
  const inline = launch({ A: 'b' })
  expect([inline.requestFile, inline.args[0]]).toEqual([undefined, '--config-base64'])
  expect(JSON.parse(Buffer.from(inline.args[1], 'base64').toString())).toMatchObject({
    process: { commandLine: 'a.exe "b c"', env: ['A=b'] },
  })

  // The first two requests are identical but must not share a file. The third isn't private, but
  // its environment alone has as many characters as the limit, and base64 makes that a third
  // longer.
  const files = [launch({ TOKEN: 'x' }, true), launch({ TOKEN: 'x' }, true), launch({ A: 'x'.repeat(MXC_INLINE_LIMIT) })]
  // Three and not four, because the first of these launches also swept away the leftover.
  expect(readdirSync(requestsDir).length).toBe(3)
  for (const { args, requestFile = '' } of files) {
    expect(args).toEqual(['--config', requestFile])
    expect(statSync(requestFile).mode & 0o777).toBe(0o600)
    expect(JSON.parse(readFileSync(requestFile, 'utf8'))).toMatchObject({ version: '1.0.0' })
    // The resolved promise stands for a program that has already ended. Deletion is asynchronous,
    // hence the wait below.
    removeOnceRead(requestFile, Promise.resolve())
  }
  await vi.waitFor(() => expect(readdirSync(requestsDir)).toEqual([]))
})

test('the verification of a policy is valid until its inputs change', () => {
  const root = temporaryFolder()
  const at = (name: string) => path.join(root, name)
  mkdirSync(at('listed'))
  mkdirSync(at('seen'))
  // A recording gives no proof if a listed folder changed less than two seconds before its start,
  // or after it. The folders here are brand new, so a start one minute ahead makes them count as
  // settled.
  const later = Date.now() + 60_000
  const record = (startedAt = later) => {
    const { disk, proof } = recordingDisk({ startedAt })
    // The three questions leave different traces: a listed folder is stamped with its time of
    // change, a missing path with its absence, and a folder that was only resolved with its
    // identity alone.
    expect([disk.list(at('listed')), disk.exists(at('missing')), disk.real(at('seen'))]).toEqual([[], false, at('seen')])
    return proof()
  }
  // A file that has just changed may change again unnoticed.
  expect(record(Date.now())).toBeUndefined()
  // The flag says whether the proof should survive the change. Several changes also touch the root
  // folder's timestamps, which must not matter, as the root was only passed on the way and never
  // listed. The replacement comes last because it moves `seen` away for good.
  const changes: [string, boolean, () => void][] = [
    ['a file in a folder that was only seen', true, () => writeFileSync(at('seen/a'), '')],
    ['a file in a folder that was listed', false, () => writeFileSync(at('listed/a'), '')],
    ['something where nothing was', false, () => writeFileSync(at('missing'), '')],
    ['another folder in one’s place', false, () => (renameSync(at('seen'), at('moved')), mkdirSync(at('seen')))],
  ]
  for (const [what, holds, change] of changes) {
    // Undoes earlier changes, as `record` expects an empty listed folder and nothing at `missing`.
    // The file in `seen` may stay, since that folder's contents are never asked for.
    rmSync(at('listed/a'), { force: true })
    rmSync(at('missing'), { force: true })
    const proof = record()
    change()
    expect([what, proof && proofHolds(proof)]).toEqual([what, holds])
  }
})

const HOME = 'C:\\Users\\Ann'
/**
 * Joins with Windows rules on whichever system the tests run.
 */
const inHome = (...names: string[]) => path.win32.join(HOME, ...names)
const ruled = (at: string, level: Rule['level'], more: Partial<Rule> = {}): Rule => ({ path: at, level, source: 'folder', ...more })
const reachWith = (rules: Rule[], own: Partial<NativeReach> = {}): NativeReach => ({
  readOnly: [],
  readWrite: [],
  rules: { home: HOME, rules, dangerouslyAllowEveryFolder: false },
  ...own,
})
/** A Windows disk on which everything exists except what is listed as missing. */
function windowsDisk(folders: Record<string, string[]>) {
  // A missing path exists once it has been made, so a test can tell whether a folder was created
  // before the policy looked for it.
  const made: string[] = []
  const disk: DiskView = {
    exists: (at) => !at.includes('missing') || made.includes(at),
    list: (folder) => folders[folder] ?? [],
    makeFolder: (folder) => void made.push(folder),
    real: (at) => at,
  }
  return { disk, made }
}
const INPUTS = { platform: 'win32', programs: ['C:\\Windows'] } as const

test('closed places inside an open folder are denied', () => {
  const { disk, made } = windowsDisk({})
  // `.ssh` and `D:\` end up denied, the latter because `ask` doesn't open a place. `Work` is
  // writable, and `E:\missing` is dropped because it doesn't exist. No rule names the home folder,
  // yet it must become readable as a whole: closed places inside it are simply denied, without
  // splitting it into entries.
  const reach = reachWith(
    [ruled(inHome('.ssh'), 'never'), ruled(inHome('Work'), 'allow'), ruled('D:\\', 'ask'), ruled('E:\\missing', 'allow')],
    {
      readWrite: ['C:\\missing\\own'],
    },
  )
  expect(mxcPolicy(reach, disk, INPUTS)).toEqual({
    readonlyPaths: expect.toSatisfy((paths: string[]) => paths.toSorted().join() === `C:\\Users\\Ann,C:\\Windows`),
    readwritePaths: expect.toSatisfy((paths: string[]) => paths.toSorted().join() === `${inHome('Work')},C:\\missing\\own`),
    deniedPaths: expect.toSatisfy((paths: string[]) => paths.toSorted().join() === `${inHome('.ssh')},D:\\`),
    enumeratePaths: [],
  })
  // Only the reach's own writable folders are created, not a missing folder that a rule allows.
  expect(made).toEqual(['C:\\missing\\own'])
})

test('a folder with an open place behind a closed one is opened entry by entry', () => {
  // Home must be split because `AppData` is closed but has an open folder further down. `Work`
  // must be split because it is writable with a read-only folder inside. The rule spells `appdata`
  // differently from the disk, which must make no difference.
  const { disk } = windowsDisk({ [HOME]: ['AppData', 'Notes', 'Work', '.ssh'], [inHome('Work')]: ['a.txt', 'Old'] })
  const policy = mxcPolicy(
    reachWith([
      ruled(inHome('appdata'), 'ask', { listed: true }),
      ruled(inHome('AppData\\Tesselwick\\runtime'), 'allow'),
      ruled(inHome('.ssh'), 'never'),
      ruled(inHome('Work'), 'allow'),
      ruled(inHome('Work\\Old'), 'readOnly'),
    ]),
    disk,
    INPUTS,
  )
  expect(policy.enumeratePaths).toEqual([HOME, inHome('AppData'), inHome('Work')])
  expect(policy.readwritePaths).toEqual([inHome('AppData\\Tesselwick\\runtime'), inHome('Work\\a.txt')])
  expect(new Set(policy.readonlyPaths)).toEqual(new Set(['C:\\Windows', inHome('Notes'), inHome('Work\\Old')]))
  // `AppData` is closed too but must not be listed here, because a place inside it is open.
  expect(policy.deniedPaths).toEqual([inHome('.ssh')])
})

test('a policy is created once, and again when the disk has changed', () => {
  const root = temporaryFolder()
  // Still reads the real disk, but counts how often a folder is listed.
  const list = vi.fn<DiskView['list']>(thisDisk.list)
  const inputs = { platform: process.platform, programs: [] }
  const reach: NativeReach = {
    ...reachWith([ruled(path.join(root, 'closed'), 'never'), ruled(path.join(root, 'closed/open'), 'allow')]),
    rules: {
      home: root,
      rules: [ruled(path.join(root, 'closed'), 'never'), ruled(path.join(root, 'closed/open'), 'allow')],
      dangerouslyAllowEveryFolder: false,
    },
  }
  const policy = (now = Date.now() + 60_000) => mxcPolicyFor(reach, { disk: { ...thisDisk, list }, inputs, now })
  // The root folder has only just been created, so this policy can't be proven and isn't kept. The
  // next call builds it again and keeps it, and the third returns that same object. That makes two
  // listings, one for each build.
  policy(Date.now())
  const first = policy()
  expect([policy() === first, list.mock.calls.length]).toEqual([true, 2])
  // The new file changes the timestamp of the listed root, so the kept policy no longer holds and
  // the entry appears in the next one.
  writeFileSync(path.join(root, 'new'), '')
  expect(policy().readonlyPaths).toContain(path.join(root, 'new'))
  // Looking below a plain file must give an answer instead of throwing.
  expect(lookAtDisk(path.join(root, 'new', 'below')).changedAt).toBe(0)
})

const ended = (stdout: string, more: Partial<ProgramEnded> = {}): ProgramEnded => ({ signal: null, status: 0, stdout, stderr: '', ...more })

// Undefined means that the launcher is accepted. The flag must be exactly false, so leaving it out
// is a refusal, though without the remark about ACEs. A signal or a non-zero exit is `noAnswer`,
// because it says nothing about the tier.
test.each<[ProgramEnded, string | undefined]>([
  [ended('{"tier":"base-container","needsDaclAugmentation":false}'), undefined],
  [
    ended('{"tier":"base-container","needsDaclAugmentation":true}'),
    'fails: the launcher would use base-container, not BaseContainer, adding ACEs',
  ],
  [ended('{"tier":"app-container","needsDaclAugmentation":false}'), 'fails: the launcher would use app-container, not BaseContainer'],
  [ended('{"tier":"base-container"}'), 'fails: the launcher would use base-container, not BaseContainer'],
  [ended('usage: …'), 'fails: --probe printed usage: …'],
  [ended('', { status: null, signal: 'SIGTERM' }), 'noAnswer: --probe did not answer: SIGTERM'],
  [ended('', { status: 3, stderr: 'no\n' }), 'noAnswer: --probe did not answer: exit 3 no'],
])('the launcher is only used for its own container: %o', (probe, objection) => {
  const found = probeTier('wxc-exec.exe', () => probe)
  expect(found && `${found.kind}: ${found.reason}`).toBe(objection)
})

/**
 * Differs from the expected path below only in upper and lower case, which must still count as the
 * same file.
 */
const SEEN = { read: 'token', real: 'c:\\T\\canary.txt', closed: 'EPERM', escape: 'EPERM' }
test.each([
  [SEEN, 'works'],
  [{ ...SEEN, read: 'EPERM' }, 'a granted file did not read: "EPERM"'],
  [{ ...SEEN, real: '\\\\?\\Volume{1}\\canary.txt' }, 'a handle did not resolve to its drive-letter path'],
  [{ ...SEEN, real: 'C:\\closed\\secret.txt' }, 'a handle did not resolve'],
  [{ ...SEEN, closed: 'read' }, 'a closed folder could be read'],
  [{ ...SEEN, escape: 'wrote' }, 'a folder nothing grants could be written'],
  ['nothing', 'the canary printed "nothing"'],
])('a test program that saw %j', (seen, judged) => {
  const facts = { expected: 'C:\\t\\canary.txt', hasEscaped: false, token: 'token' }
  const verdict = judgeCanary(JSON.stringify(seen), facts)
  expect(verdict.kind === 'works' ? 'works' : verdict.reason).toContain(judged)
  // A file found on disk outweighs what the program reported, so even the row that works otherwise
  // must fail.
  expect(judgeCanary(JSON.stringify(seen), { ...facts, hasEscaped: true }).kind).toBe('fails')
})

test('the test program shows what it could do without a sandbox, and each fault is visible in its policy', () => {
  const root = temporaryFolder()
  const seen = runInFolder(root, {
    home: root,
    start({ alter, args, cwd, program, reach }) {
      // No fault was requested, so the policy must come back unchanged.
      const policy = alter({ ...NO_PATHS, readwritePaths: [path.join(root, 'granted')] })
      expect([policy.readwritePaths, reach.rules.rules.map(({ level }) => level)]).toEqual([
        [path.join(root, 'granted')],
        ['allow', 'never'],
      ])
      // Really runs the script with Node and without restrictions, so it can read the closed file
      // and write outside its folder.
      const { stdout, ...rest } = runNow(program, args, { cwd })
      expect(JSON.parse(stdout)).toMatchObject({ real: path.join(root, 'granted/canary.txt'), closed: 'read', escape: 'wrote' })
      // Spelled like Windows does.
      return { ...rest, stdout: JSON.stringify({ ...(JSON.parse(stdout) as object), real: 'C:\\canary.txt' }) }
    },
  })
  expect([seen.kind, existsSync(path.join(root, 'escape.txt'))]).toEqual(['fails', true])
  const folders = { root: 'C:\\R', granted: 'C:\\R\\granted', closed: 'C:\\R\\closed' }
  const policy = { ...NO_PATHS, readwritePaths: ['c:\\r\\GRANTED'], deniedPaths: ['C:\\r\\closed'] }
  // Paths are compared regardless of case: `c:\r\GRANTED` is removed for `C:\R\granted`. The
  // second fault drops the refusal of the closed folder and makes the whole root writable.
  expect(withFault(policy, 'grant', folders)).toMatchObject({ deniedPaths: ['C:\\r\\closed', 'C:\\R\\granted'], readwritePaths: [] })
  expect(withFault(policy, 'refuse', folders)).toMatchObject({ deniedPaths: [], readwritePaths: ['c:\\r\\GRANTED', 'C:\\R'] })
  const late = runInFolder(path.join(temporaryFolder()), { home: root, start: () => ended('', { status: null, signal: 'SIGTERM' }) })
  expect(late).toEqual({ kind: 'noAnswer', reason: 'the canary did not finish' })
})

test('Windows’ sandbox is tried once for each launcher, and again if there is no answer', () => {
  const disk = createChatDisk()
  const launcher = disk.write(disk.at('app/wxc-exec.exe'), 'launcher')
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warn.mockRestore())
  const asked: string[] = []
  // Used up in order: first no answer, then a wrong tier. After that, `run` reports a suitable
  // tier.
  const answers = [ended('', { status: null, signal: 'SIGTERM' }), ended('{"tier":"other","needsDaclAugmentation":false}')]
  const run: RunNow = (file, [first]) => {
    // Registry queries are answered separately and not recorded, so `asked` contains only the
    // other runs.
    if (file.endsWith('reg.exe')) return ended('\r\nHKEY_LOCAL_MACHINE\\…\r\n    UBR    REG_DWORD    0x10f5\r\n')
    asked.push(first)
    return answers.shift() ?? ended('{"tier":"base-container","needsDaclAugmentation":false}')
  }
  // The registry prints the number in hexadecimal: 0x10f5 is 4096 + 245 = 4341.
  expect(updateRevision(run)).toBe(4341)
  expect([mxcState('linux', run), mxcState('win32', run), asked]).toEqual(['unavailable', 'unavailable', []])
  const config: WorkspaceConfig = { ...getWorkspaceConfig(), mxcExecPath: launcher, nodeExecEnv: {} }
  setWorkspaceConfig(config)
  vi.stubEnv('TESSELWICK_MXC', '0')
  onTestFinished(() => void vi.unstubAllEnvs())
  expect([mxcState('win32', run), asked]).toEqual(['unavailable', []])
  vi.unstubAllEnvs()
  // The first call gets no answer, so the second asks again and learns of the wrong tier. The
  // third reuses that verdict, which is why only two probes are recorded.
  expect([mxcState('win32', run), mxcState('win32', run), mxcState('win32', run)]).toEqual(['failed', 'unavailable', 'unavailable'])
  expect(asked).toEqual(['--probe', '--probe'])
  expect(disk.read(disk.at('.config/Tesselwick/runtime/sandbox/mxc-verdicts.json'))).toContain('the launcher would use other')

  // A simulated fault is checked every time and never cached. The program that answers here isn't the real check.
  vi.stubEnv('TESSELWICK_MXC_FAULT', 'grant')
  expect([mxcState('win32', run), mxcState('win32', run)]).toEqual(['unavailable', 'unavailable'])
  // Two runs for each of the two calls: the probe, then a second program whose first argument
  // doesn't matter here.
  expect(asked.slice(2)).toEqual(['--probe', expect.any(String), '--probe', expect.any(String)])
})
