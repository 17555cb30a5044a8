/*
 * Checks the launch code from claiming a place to restarting, sorting arguments and registering
 * links. Claims use real sockets and links in new temporary folders. Where the order of messages
 * matters, several launches share the test's own process, because a place is held by a listening
 * socket and not by a process as such. Where a holder has to be killed, stopped or exit, real
 * child processes are started. Registering links never touches the system: a fake `run` records
 * the programs, and the environment points into a temporary home.
 */
import { execFileSync, spawn, type ChildProcess } from 'node:child_process'
import fs, { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { connect } from 'node:net'
import { hostname, tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { claimLaunch } from './claim-launch.ts'
import { claimPlace, shortPlace } from './claim-place.ts'
import { PACKAGE_ENTRY, registerLinkScheme } from './link-scheme.ts'
import { sortArguments } from './sort-arguments.ts'

const newFolder = () => mkdtempSync(path.join(tmpdir(), 'launch-'))
/**
 * `claimLaunch` only passes `run` on to `registerLinkScheme`, so a launch that registers nothing
 * never calls it.
 */
const nothingRuns: RunProgram = () => Promise.reject(new Error('Nothing runs here'))

/**
 * Returns undefined if the launch handed its arguments to an earlier one. The folder and the name
 * together decide which launches meet.
 */
async function launch(folder: string, given: string[] = [], name = 'workspace') {
  const claimed = await claimLaunch(
    { folder, name, linkScheme: 'tesselwick', arguments: given, workingFolder: folder },
    { appName: 'Test', logger: silentLogger, run: nothingRuns },
  )
  // A test may have released the place already. `release` resolves then too, as it ignores the
  // error that closing a closed server reports.
  if (claimed.first) onTestFinished(() => claimed.launches.release())
  return claimed.first ? claimed.launches : undefined
}

/** Starts a launch in its own process, and collects its output. */
function launchProcess(folder: string, given: string) {
  const child: ChildProcess = spawn(process.execPath, [path.join(import.meta.dirname, 'claim.fixture.ts'), folder, 'workspace', given])
  const lines: string[] = []
  // One chunk can hold several lines, such as "first" and a later launch's arguments. Trimming
  // keeps the last line break from adding an empty line.
  child.stdout?.on('data', (text: Buffer) => lines.push(...text.toString().trim().split('\n')))
  // Errors go into the same list, so a launch that crashed doesn't start with "first" or "handed
  // over" and spoils the counts.
  child.stderr?.on('data', (text: Buffer) => lines.push(text.toString()))
  // Listens from the start, so that `kill` also resolves if the process ended earlier.
  const ended = new Promise<void>((resolve) => child.once('exit', () => resolve()))
  onTestFinished(() => void child.kill('SIGKILL'))
  const kill = () => {
    child.kill('SIGKILL')
    return ended
  }
  // A stopped process keeps its socket: the system still accepts connections, but nothing answers
  // them. SIGKILL ends it even in this state.
  return { lines, kill, stop: () => child.kill('SIGSTOP') }
}

// The rounds share a folder, so the second and third begin with the link and socket of a killed
// holder. Their launches must all find it dead and still agree on one successor.
test('of many simultaneous launches exactly one is first and gets all others, even after it was killed', async () => {
  const folder = newFolder()
  for (const round of [1, 2, 3]) {
    const names = Array.from({ length: 8 }, (_, index) => `--launch=${round}.${index}`)
    const launches = names.map((name) => launchProcess(folder, name))
    await vi.waitFor(() => expect(launches.every(({ lines }) => lines.length)).toBe(true))
    const firsts = launches.filter(({ lines }) => lines[0] === 'first')
    expect(firsts).toHaveLength(1)
    expect(launches.filter(({ lines }) => lines[0] === 'handed over')).toHaveLength(7)
    // The first launch doesn't report its own options as "arguments", so its name is left out. The
    // names end in one digit, 0 to 7, so they are in sorted order already.
    const others = names.filter((_, index) => launches[index] !== firsts[0])
    await vi.waitFor(() => expect(firsts[0].lines.slice(1).toSorted()).toEqual(others))
    // Waits for the end, as a holder that is still alive could take messages of the next round.
    await firsts[0].kill()
  }
  // Files of ended processes don't accumulate.
  expect(readdirSync(folder).length).toBeLessThan(6)
}, 60_000)

test('another workspace can run at the same time, and a released place is free', async () => {
  const folder = newFolder()
  const first = await launch(folder)
  expect(await launch(folder, [], 'another')).toBeDefined()
  expect(await launch(folder)).toBeUndefined()
  // Closing the server removes its socket but leaves link 1, which now leads nowhere. The next
  // launch counts that as gone and takes number 2.
  await first?.release()
  expect(await launch(folder)).toBeDefined()
})

test('later launches’ requests are delivered, even if nobody was listening yet', async () => {
  const folder = newFolder()
  writeFileSync(path.join(folder, 'notes.md'), '')
  const first = await launch(folder, ['tesselwick://chat/a'])
  await launch(folder)
  await launch(folder, ['--new-window', '--', 'notes.md', 'tesselwick://new?text=hi'])
  const told: unknown[] = []
  // Each name has its own queue, which is emptied as soon as its first listener is added. So the
  // result follows the order of this loop, not the order in which the launches came.
  for (const name of ['activate', 'arguments', 'link', 'files'] as const) first?.on(name, (value) => told.push(name, value))
  const options = { arguments: ['--new-window'], workingFolder: folder }
  const links = ['link', 'tesselwick://chat/a', 'link', 'tesselwick://new?text=hi']
  expect(told).toEqual(['activate', undefined, 'arguments', options, ...links, 'files', [path.join(folder, 'notes.md')]])
  // Now there are listeners, so nothing is kept. The holder calls them in the same step in which
  // it answers "taken", so the news is there when this launch returns.
  await launch(folder)
  expect(told.slice(-2)).toEqual(['activate', undefined])
})

test('a folder whose path is too long for a socket still allows only one launch', async () => {
  // 150 bytes for the last part alone, more than the 103 that a socket's path may have. Both
  // launches must therefore meet in the short folder.
  const folder = path.join(newFolder(), 'long-'.repeat(30))
  expect(await launch(folder)).toBeDefined()
  expect(await launch(folder)).toBeUndefined()
})

test('a home folder on a server that holds no links still allows only one launch', async () => {
  const folder = newFolder()
  // Taken before the spy replaces it. Otherwise the fallback to the short folder would call the
  // mock again without end.
  const { symlinkSync } = fs
  const link = vi.spyOn(fs, 'symlinkSync').mockImplementation((target, at) => {
    if (String(at).startsWith(folder)) throw Object.assign(new Error('ENOTSUP'), { code: 'ENOTSUP' })
    symlinkSync(target, at)
  })
  // `claim-place.ts` imports `symlinkSync` by name, and such imports see a changed `fs` only after
  // this call. The same holds for restoring it.
  syncBuiltinESMExports()
  onTestFinished(() => {
    link.mockRestore()
    syncBuiltinESMExports()
  })
  expect(await launch(folder)).toBeDefined()
  // This launch also fails in its own folder first, and only then finds the holder in the short
  // one.
  expect(await launch(folder)).toBeUndefined()
})

test('obstacles at the short folder’s path are avoided, and each start finds the same one', () => {
  const root = newFolder()
  // Leaves only what follows the account's number: nothing for the first name, "-2" for the
  // second.
  const nameOf = () => path.basename(shortPlace(root)).replace(/^tesselwick-\d+/, '')
  const own = `${root}/tesselwick-${process.getuid?.()}`
  expect(nameOf()).toBe('')
  // A file is neither a free name nor a folder of this account, so the second name is chosen.
  writeFileSync(own, '')
  expect(nameOf()).toBe('-2')
  mkdirSync(`${own}-2`)
  // The first name is free again, but a folder that already belongs to the account goes before a
  // free name. Otherwise a later launch would miss a holder in "-2".
  rmSync(own)
  expect(nameOf()).toBe('-2')
})

test('only the person can connect, and other messages are refused', async () => {
  const folder = path.join(newFolder(), 'open')
  mkdirSync(folder, { mode: 0o777 })
  const first = await launch(folder)
  expect(statSync(folder).mode & 0o777).toBe(0o700)
  const heard = vi.fn<() => void>()
  first?.on('arguments', heard)
  first?.on('activate', heard)
  // Either of the two entries will do: one is the socket, the other a link to it.
  const socket = path.join(folder, readdirSync(folder)[0])
  // Resolves with what came back before the connection closed. An empty text means that the
  // message was refused, as a taken one is answered with "taken".
  const speak = (text: string) =>
    new Promise<string>((resolve) => {
      let answer = ''
      const peer = connect(socket, () => peer.write(text))
      peer.on('data', (more) => (answer += more.toString()))
      peer.on('error', () => {}) // The connection is cut while it is still sending.
      peer.on('close', () => resolve(answer))
    })
  // Each text is refused at another point: the first isn't JSON, the second has an argument that
  // isn't a string, and the third passes the limit of 4 MiB without a line break.
  for (const text of ['GET / HTTP/1.1\r\n\r\n', '{"arguments":[1],"workingFolder":"/"}\n', 'x'.repeat(5 * 1024 * 1024)])
    expect(await speak(text)).toBe('')
  expect(heard).not.toHaveBeenCalled()
})

test('a first launch that does not answer is named, and nobody waits forever', async () => {
  const folder = newFolder()
  const first = launchProcess(folder, '--first')
  await vi.waitFor(() => expect(first.lines).toEqual(['first']))
  first.stop()
  const message = { arguments: [], workingFolder: folder }
  // Calls `claimPlace` directly, since `claimLaunch` has no option for the time and would wait ten
  // seconds.
  await expect(claimPlace({ folder, name: 'workspace', message, onMessage() {}, answerWithinMs: 300 })).rejects.toThrow('does not answer')
})

test('a restart begins when the old process has ended', async () => {
  const folder = newFolder()
  const file = path.join(folder, 'again')
  // With `-e` there is no script path, so `process.argv[1]` is the first extra argument. The space
  // in "a b" shows that it arrives as one.
  const write = `require('fs').writeFileSync(${JSON.stringify(file)}, process.argv[1])`
  const options = { folder, name: 'workspace', linkScheme: 'tesselwick', arguments: [], workingFolder: folder }
  const script = `import { claimLaunch } from ${JSON.stringify(path.join(import.meta.dirname, 'claim-launch.ts'))}
    const command = [process.execPath, '-e', ${JSON.stringify(write)}]
    const { launches } = await claimLaunch(${JSON.stringify(options)}, { appName: 'Test', command, logger: console })
    launches.restart(['of an earlier call'])
    launches.restart(['a b'])
    process.exit()`
  execFileSync(process.execPath, ['--input-type=module', '-e', script])
  // The new process is detached and may still be starting when the old one has ended. Until the
  // file exists, reading it throws, and `waitFor` tries again.
  await vi.waitFor(() => expect(readFileSync(file, 'utf8')).toBe('a b'))
})

test('options keep their values, and whatever else names a file counts as one, even if it is gone', () => {
  const workingFolder = newFolder()
  writeFileSync(path.join(workingFolder, 'a b.txt'), '')
  const file = path.join(workingFolder, 'a b.txt')
  const sorted = (...given: string[]) => sortArguments({ arguments: given, workingFolder }, 'tesselwick')
  // The first "a b.txt" belongs to the option before it, although such a file exists. The second
  // stands alone and becomes a full path, while a relative name without a file stays in `rest`.
  expect(sorted('--workspace', 'a b.txt', 'a b.txt', 'missing', `file://${encodeURI(file)}`)).toEqual({
    links: [],
    files: [file, file],
    rest: ['--workspace', 'a b.txt', 'missing'],
  })
  const gone = path.join(workingFolder, 'gone')
  // A full path counts as a file without being looked up. A file link with this computer's name
  // becomes a path, and one with another host's name stays as it is.
  expect(sorted('TESSELWICK://chat/1', 'https://example.com', gone, `file://${hostname()}${gone}`, 'file://elsewhere/x')).toEqual({
    links: ['TESSELWICK://chat/1'],
    files: [gone, gone, 'file://elsewhere/x'],
    rest: ['https://example.com'],
  })
  expect(sorted('--workspace', gone)).toEqual({ links: [], files: [], rest: ['--workspace', gone] })
})

test.for([
  {
    platform: 'linux',
    calls: [
      ['update-desktop-database', '<home>/.local/share/applications'],
      ['xdg-mime', 'default', 'tesselwick.desktop', 'x-scheme-handler/tesselwick'],
    ],
  },
  {
    platform: 'darwin',
    calls: [
      ['mkdir', '-p', '<home>/Applications'],
      ['osacompile', '-o', '<home>/Applications/Tesselwick Links.app', '-e', 'use framework "Foundation"', '-e', 'on open location link', '-e', 'current application\'s NSTask\'s launchedTaskWithLaunchPath:"/opt/no\\"de 100%" arguments:{"$HOME/main.js", link as text}', '-e', 'end open location'], // prettier-ignore
      ['plutil', '-replace', 'CFBundleURLTypes', '-json', '[{"CFBundleURLName":"Tesselwick","CFBundleURLSchemes":["tesselwick"]}]', '<home>/Applications/Tesselwick Links.app/Contents/Info.plist'], // prettier-ignore
      ['/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister', '-f', '<home>/Applications/Tesselwick Links.app'], // prettier-ignore
    ],
  },
  {
    platform: 'win32',
    calls: [
      ['reg', 'add', 'HKCU\\Software\\Classes\\tesselwick', '/ve', '/t', 'REG_SZ', '/d', 'URL:Tesselwick', '/f'],
      ['reg', 'add', 'HKCU\\Software\\Classes\\tesselwick', '/v', 'URL Protocol', '/t', 'REG_SZ', '/d', '', '/f'],
      ['reg', 'add', 'HKCU\\Software\\Classes\\tesselwick\\shell\\open\\command', '/ve', '/t', 'REG_SZ', '/d', '"C:\\my app\\node.exe" "main.js" "%1"', '/f'], // prettier-ignore
    ],
  },
] as const)('links are registered on $platform', async ({ platform, calls }) => {
  const home = newFolder()
  const made: string[][] = []
  const run: RunProgram = async (program, args) => {
    // The home differs on each run, so a fixed text replaces it before the comparison.
    made.push([program, ...args].map((one) => one.replace(home, '<home>')))
    return { code: 0, signal: null, stdout: '', stderr: '', timedOut: false, truncated: false }
  }
  // Spaces, quotes, percent and dollar signs have a meaning in at least one of the formats the
  // command is written to, so each must arrive escaped.
  const command = platform === 'win32' ? ['C:\\my app\\node.exe', 'main.js'] : ['/opt/no"de 100%', '$HOME/main.js']
  const options = {
    scheme: 'tesselwick',
    appName: 'Tesselwick',
    command,
    platform,
    environment: { HOME: home, XDG_DATA_DIRS: home },
    run,
    logger: silentLogger,
  }
  expect(await registerLinkScheme(options)).toBe(true)
  expect(made).toEqual(calls)
  if (platform !== 'linux') return
  // A file in place of the folder acts like a closed folder.
  const closed = path.join(home, 'closed')
  writeFileSync(closed, '')
  expect(await registerLinkScheme({ ...options, environment: { XDG_DATA_DIRS: home, XDG_DATA_HOME: closed } })).toBe(false)
  // This entry comes from the first call, as the second one couldn't write its own.
  const entry = readFileSync(path.join(home, '.local/share/applications/tesselwick.desktop'), 'utf8')
  // The file holds two backslashes before the quote and the dollar sign, because an entry's text
  // is unescaped once as a value and once more as a quoted argument. A single percent sign would
  // start a code like `%u`.
  expect(entry).toContain('Exec="/opt/no\\\\"de 100%%" "\\\\$HOME/main.js" %u\n')
  expect(entry).toContain('MimeType=x-scheme-handler/tesselwick;\n')
})

test('if the app’s package is installed, starting the app removes its own menu entry and keeps the person’s other choices', async () => {
  const home = newFolder()
  const at = (...parts: string[]) => {
    mkdirSync(path.join(home, path.dirname(path.join(...parts))), { recursive: true })
    return path.join(home, ...parts)
  }
  const own = at('.local/share/applications/tesselwick.desktop')
  const choices = at('.config/mimeapps.list')
  writeFileSync(own, '')
  writeFileSync(at('system/applications', PACKAGE_ENTRY), '')
  const others = '[Default Applications]\ntext/html=browser.desktop\n'
  writeFileSync(
    choices,
    `${others}x-scheme-handler/tesselwick=tesselwick.desktop\n[Added Associations]\ntext/plain=a.desktop;tesselwick.desktop;\n`,
  )
  const run: RunProgram = async () => ({ code: 0, signal: null, stdout: '', stderr: '', timedOut: false, truncated: false })
  // The package's entry lies in the second folder of the list, so the search must go on after one
  // that doesn't exist.
  const environment = { HOME: home, XDG_DATA_DIRS: `/nowhere:${home}/system` }
  const options = {
    scheme: 'tesselwick',
    appName: 'Tesselwick',
    command: ['node'],
    platform: 'linux' as const,
    environment,
    run,
    logger: silentLogger,
  }
  expect(await registerLinkScheme(options)).toBe(true)
  // A second start finds nothing left to remove, and must succeed all the same.
  expect(await registerLinkScheme(options)).toBe(true)
  expect(existsSync(own)).toBe(false)
  // The scheme's line had no other app and disappears, while the list for plain text only loses
  // this app's entry.
  expect(readFileSync(choices, 'utf8')).toBe(`${others}[Added Associations]\ntext/plain=a.desktop;\n`)
})
