/*
 * Tests the Windows update code, from certificate subjects and feed files to the Open With
 * registration. External programs are replaced by functions that record their arguments and return
 * a prepared outcome, so neither `tar`, PowerShell nor `reg` runs. Feeds and failure markers use
 * real temporary folders, and a local server stands in for a feed on the web. Where age matters,
 * the test sets the file's time and passes in the current one.
 */
import { existsSync, mkdtempSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import type { RunOutcome, RunProgram } from '@tesselwick/shared/program-runner.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { parseDistinguishedName } from './signatures.ts'
import { hasFeedFile, newestFullRelease, openFeedFile, fullReleaseOf } from './feed-files.ts'
import { answerVelopackLaunch } from './launch-hooks.ts'
import { recentMoveFailure, reportMoveToVelopack } from './move.ts'
import { openWithRegistryFile, registeredOpenWithCommand } from './open-with.ts'
import { BRIDGE_LOG_NAME, MICROSOFT, MOVE_FAILED_NAME } from './settings.ts'
import { judgeSignatures, parseSignatureReports, UnsignedUpdateError, verifyPackageSignatures } from './signatures.ts'
import { velopackRoot } from './windows-port.ts'

const newFolder = () => mkdtempSync(path.join(tmpdir(), 'windows-'))
/**
 * Succeeds without output unless told otherwise, so a test names only the fields that matter to
 * it.
 */
const outcome = (given: Partial<RunOutcome>): RunOutcome => ({
  code: 0,
  signal: null,
  stdout: '',
  stderr: '',
  timedOut: false,
  truncated: false,
  ...given,
})

// In the second case the commas inside quotes don't split, doubled quotes become single ones, and
// ` rest` is dropped because the search for the next comma starts after the closing quote. A quote
// that is never closed takes everything up to the end.
test.each([
  ['CN=Acme, O=Acme Inc, C=US', { CN: 'Acme', O: 'Acme Inc', C: 'US' }],
  ['cn = "Acme, Inc." , O="Acme ""Tools"", Ltd" rest, L=Ghent', { CN: 'Acme, Inc.', O: 'Acme "Tools", Ltd', L: 'Ghent' }],
  ['O=First, O=Second', { O: 'First' }],
  ['O="never closed, C=US', { O: 'never closed, C=US' }],
  ['O="", CN=x', { O: '', CN: 'x' }],
  ['nothing here', {}],
])('the subject %s is split into its parts', (subject, parts) => {
  expect(Object.fromEntries(parseDistinguishedName(subject))).toEqual(parts)
})

const OURS = 'CN="Acme, Inc.", O="Acme, Inc.", C=US'
const THEIRS = 'CN=Microsoft Corporation, O=Microsoft Corporation, C=US'
/**
 * Without further arguments, a file with a valid signature of the publisher.
 */
const report = (file: string, subject: string | null = OURS, status = 'Valid') => ({ file, status, subject })

// Each program should be reported once. A required program with a valid signature from someone
// else is reported by the first loop and skipped by the second, while an unsigned one is left to
// the second. An empty package gives two problems, since the missing program and the empty list
// are separate checks.
test.each([
  ['the publisher’s own and Microsoft’s named libraries', [report('App.EXE'), report('lib/VCRUNTIME140.dll', THEIRS)], []],
  ['none', [], ['app.exe is missing', 'it has no executables to check']],
  ['a library of another company', [report('app.exe'), report('a.dll', 'O=Other')], ['a.dll is signed by someone else (O=Other)']],
  ['Microsoft’s name on a library of ours', [report('app.exe'), report('a.dll', THEIRS)], [`a.dll is signed by someone else (${THEIRS})`]],
  ['a main program of someone else', [report('app.exe', null)], ['app.exe is signed by someone else (no subject)']],
  [
    'unsigned and changed ones',
    [report('app.exe', null, 'NotSigned'), report('b.node', OURS, 'HashMismatch')],
    ['app.exe is not signed', 'b.node is changed since it was signed'],
  ],
])('checks a package with %s', (_name, reports, problems) => {
  // `Acme Inc` has to match the certificate's `Acme, Inc.`, as both are reduced to `acme inc`
  // before the comparison.
  const verdict = judgeSignatures({ publishers: ['Acme Inc'], reports, required: ['app.exe'], outsideSigner: MICROSOFT })
  expect(verdict).toEqual(problems.length ? { ok: false, problems } : { ok: true, count: reports.length })
})

// The single record also has a byte order mark, a line break at its end and a backslash in its
// path, which becomes a slash.
test.each([
  ['nothing', '', []],
  ['one record without a list', '\uFEFF{"file":"lib\\\\a.dll","status":"Valid","subject":null}\r\n', [report('lib/a.dll', null)]],
  ['a list', '[{"subject":"O=x","status":"NotSigned","file":"a.exe"}]', [report('a.exe', 'O=x', 'NotSigned')]],
])('reads PowerShell’s answer with %s', (_name, output, reports) => {
  expect(parseSignatureReports(output)).toEqual(reports)
})

test('a package is unpacked by the system’s own program and checked, and leaves no files behind', async () => {
  const calls: { program: string; args: string[]; folder: string }[] = []
  let answer = JSON.stringify([report('Tesselwick.exe')])
  const run: RunProgram = async (program, args, { env }) => {
    // PowerShell gets its folder through the environment, and `tar` as the fourth argument, after
    // `-C`.
    calls.push({ program, args, folder: env?.TESSELWICK_SIGNATURE_ROOT ?? args[3] })
    return outcome({ stdout: program === 'powershell.exe' ? answer : '' })
  }
  const taken: string[] = []
  const given = {
    executable: 'Tesselwick.exe',
    logger: silentLogger,
    publishers: ['Acme, Inc.'],
    run,
    environment: { SystemRoot: 'D:\\Win' },
    takeUpdater: async (file: string) => void taken.push(path.basename(file)),
  }
  // The package itself is never created. Only its folder must exist, because the unpacking folder
  // is made there.
  const file = path.join(newFolder(), 'app-full.nupkg')
  await verifyPackageSignatures(file, given)
  expect(calls[0]).toMatchObject({
    program: 'D:\\Win\\System32\\tar.exe',
    args: expect.arrayContaining(['*.[eE][xX][eE]', '*.[dD][lL][lL]']),
  })
  // The first call is `tar` and the second PowerShell, which must look in `lib/app` below the
  // folder that `tar` filled. That folder is gone afterwards.
  expect([taken, calls[1].folder, existsSync(calls[0].folder)]).toEqual([['Squirrel.exe'], path.join(calls[0].folder, 'lib/app'), false])
  expect(path.dirname(calls[0].folder)).toBe(path.dirname(file))

  // No output means no reports, so the main program counts as missing. The updater must not be
  // taken a second time, and the folder of the third call, again `tar`, must be deleted despite
  // the error.
  answer = ''
  await expect(verifyPackageSignatures(file, given)).rejects.toThrow(UnsignedUpdateError)
  expect([taken.length, existsSync(calls[2].folder)]).toEqual([1, false])
})

/**
 * As text, 1.4.0 would sort after 1.10.0, so this needs a comparison by number. The last two
 * entries must be skipped without an error.
 */
const FEED = {
  Assets: [
    { Type: 'Full', Version: '1.4.0' },
    { Type: 'Full', Version: '1.10.0', FileName: 'Tesselwick-1.10.0-full.nupkg', SHA256: 'a'.repeat(64), Size: 5 },
    { Type: 'Delta', Version: '1.12.0' },
    { Type: 'Full', Version: 'newest' },
    null,
  ],
}
// An equal version is returned too, which the move to Velopack relies on; `velopackPort` filters
// it out with `isNewer`. Version 1.11.0 gets nothing, because 1.12.0 exists only as a delta.
test.each([
  ['1.10.0', '1.10.0'],
  ['1.9.0', '1.10.0'],
  ['1.11.0', undefined],
])('an app of version %s is updated to %s', (running, version) => {
  expect(newestFullRelease(FEED, running)).toBe(version)
})

test('a feed without a list has no releases, and a package may not name a file elsewhere', () => {
  expect(newestFullRelease({ Assets: 'none' }, '1.0.0')).toBeUndefined()
  const [, release] = FEED.Assets
  expect(fullReleaseOf(FEED, '1.10.0')).toEqual(release)
  // Only the file name differs from the accepted entry, so it alone causes the refusal.
  // `fetchPackage` joins that name to its folder.
  expect(fullReleaseOf({ Assets: [{ ...release, FileName: '..\\evil.nupkg' }] }, '1.10.0')).toBeUndefined()
})

test('a missing file in the feed means no update, but a server error is a failure', async () => {
  // Paths that aren't in the table answer 404. The length of 4 is that of `text`, and is the size
  // expected below.
  const server = createServer(({ url }, response) =>
    response.writeHead({ '/a/there': 200, '/a/broken': 503 }[url!] ?? 404, { 'content-length': 4 }).end('text'),
  )
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  // Closing the connections too keeps an idle one from holding the server open.
  onTestFinished(() => server.close().closeAllConnections())
  // The scheme is in capitals to show that a web address is recognised in either case.
  const web = `HTTP://127.0.0.1:${(server.address() as AddressInfo).port}/a`
  const folder = newFolder()
  writeFileSync(path.join(folder, 'there'), 'text')
  for (const feed of [web, folder]) {
    expect([await hasFeedFile(feed, 'there'), await hasFeedFile(feed, 'missing')]).toEqual([true, false])
    const { size, stream } = await openFeedFile(feed, 'there')
    expect([size, await new Response(stream).text()]).toEqual([4, 'text'])
  }
  await expect(hasFeedFile(web, 'broken')).rejects.toThrow('broken: 503 Service Unavailable')
})

test('a failed update delays the next one for three days, and is reported once', () => {
  const [folder, day, now] = [newFolder(), 24 * 3600_000, Date.now()]
  const marker = path.join(folder, MOVE_FAILED_NAME)
  expect(recentMoveFailure(folder, now)).toBeUndefined()
  writeFileSync(marker, '')
  // The age comes from the file's modification time, here two days before `now`.
  utimesSync(marker, new Date(now), new Date(now - 2 * day))
  expect(recentMoveFailure(folder, now)?.getTime()).toBe(now - 2 * day)
  // Two days later the marker is four days old and past the limit. The same call deletes it, which
  // the second element sees because it is evaluated afterwards.
  expect([recentMoveFailure(folder, now + 2 * day), existsSync(marker)]).toEqual([undefined, false])

  writeFileSync(path.join(folder, BRIDGE_LOG_NAME), ` ${'x'.repeat(9000)} end\n`)
  const info = vi.fn<(text: unknown) => void>()
  for (let launch = 0; launch < 2; launch++) reportMoveToVelopack(folder, { info })
  // The log is trimmed and cut to its last 8000 characters: 7996 times `x` and the four of ` end`.
  // The second launch adds no call.
  expect(info.mock.calls).toEqual([[`Move to Velopack:\n${'x'.repeat(7996)} end`]])
})

test('an installation is recognised by the files around the program', () => {
  const files = ['C:\\Apps\\T\\Update.exe', 'C:\\Apps\\T\\Current\\sq.version']
  const root = (executable: string, platform: NodeJS.Platform = 'win32') =>
    velopackRoot(executable, platform, (file) => files.includes(String(file)))
  expect(root('C:\\Apps\\T\\Current\\T.exe')).toBe('C:\\Apps\\T')
  // Next to `app` there is an `Update.exe` as well, but the program's folder must be called
  // `current`.
  expect([root('C:\\Apps\\T\\Current\\T.exe', 'linux'), root('C:\\Apps\\T\\app\\T.exe')]).toEqual([undefined, undefined])
})

test('the app is added to Open With, and can be removed again', () => {
  const file = openWithRegistryFile('C:\\My "Apps"\\T.exe', ['md'])
  const lines = file.split('\r\n')
  expect(lines.slice(0, 4)).toEqual([
    'Windows Registry Editor Version 5.00',
    '',
    '[HKEY_CURRENT_USER\\Software\\Classes\\Tesselwick.File]',
    '@="Tesselwick file"',
  ])
  // Each backslash and quote of the command is escaped, including the quotes around the path and
  // `%1`.
  expect(lines).toContain(String.raw`@="\"C:\\My \"Apps\"\\T.exe\" \"%1\""`)
  expect(lines.slice(-5)).toEqual([
    '".md"=""',
    '',
    '[HKEY_CURRENT_USER\\Software\\Classes\\.md\\OpenWithProgids]',
    '"Tesselwick.File"=hex(0):',
    '',
  ])
  // A minus after the equals sign deletes one value, so other programs stay in the list for `.md`.
  // A minus before the key deletes the whole key.
  expect(openWithRegistryFile('C:\\T.exe', ['md'], true)).toContain(
    '\r\n"Tesselwick.File"=-\r\n\r\n[-HKEY_CURRENT_USER\\Software\\Classes\\Tesselwick.File]\r\n',
  )
})

// The spaces after the command must not be captured, since `settleOpenWith` compares it exactly.
// An empty value has nothing to capture and counts as not registered.
test.each([
  [
    'a German one',
    outcome({ stdout: '\r\nHKEY_CURRENT_USER\\…\\command\r\n    (Standard)    REG_SZ    "C:\\T\\T.exe" "%1"  \r\n\r\n' }),
    '"C:\\T\\T.exe" "%1"',
  ],
  ['an empty value', outcome({ stdout: '    (Default)    REG_SZ    \r\n\r\n' }), undefined],
  ['none', outcome({ code: 1, stderr: 'ERROR: The system was unable to find the specified registry key or value.' }), undefined],
])('reads the registered command from %s', async (_name, answer, command) => {
  expect(await registeredOpenWithCommand(async () => answer)).toBe(command)
})

test('a launch by Velopack only registers the app, and opens no window', async () => {
  const imported: string[] = []
  const run: RunProgram = async (_program, [what, file]) => {
    // The file has to be read during the call, because `importRegistryFile` deletes its folder as
    // soon as the program ends.
    if (what === 'import') imported.push(readFileSync(file, 'utf16le'))
    return outcome({ code: what === 'query' ? 1 : 0 })
  }
  expect(await answerVelopackLaunch(['--veloapp-install', '1.2.0'], 'C:\\T\\T.exe', run)).toBe(true)
  expect(await answerVelopackLaunch(['--veloapp-uninstall', '1.2.0'], 'C:\\T\\T.exe', run)).toBe(true)
  expect(await answerVelopackLaunch(['notes.md'], 'C:\\T\\T.exe', run)).toBe(false)
  // Exactly two imports: the launch with an ordinary file adds none.
  expect(imported.map((text) => text.startsWith('\uFEFFWindows Registry Editor'))).toEqual([true, true])
  expect(imported[1]).toContain('[-HKEY_CURRENT_USER')
})
