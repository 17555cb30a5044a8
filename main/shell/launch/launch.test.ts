/*
 * Tests the steps between a shell command and the program that runs for it: finding the program on
 * the search path, passing its arguments, building its environment, and turning its result into
 * what the agent reads. Most cases call one function with made-up input and compare its whole
 * answer. Those that touch files work in a folder from `createChatDisk`, so the runtime folder
 * they fill is a test one. Where a function takes a platform as a parameter, the Windows and Mac
 * behaviour is checked on whichever system runs the tests.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, closeSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { CHAT, createChatDisk } from '../file-system/chat-disk.fixture.ts'
import { gitSubprocessEnv } from '../environment/git-isolation.ts'
import { collapseProgress } from '../output/filter-shell-output.ts'
import { packageScopeNote } from '../sandbox/package-scope-note.ts'
import { resolveCommandContext } from './command-context.ts'
import { inheritedEnv } from './inherited-env.ts'
import { batchFileArgs } from './path-programs/program-command.ts'
import { programsOnPath, runsNatively } from './path-programs/search.ts'
import { openPipe } from './process/pipes.ts'
import { shimOutput, withShimNotes } from './shim-notes.ts'
import { writeStub } from './node.ts'

test('a program is found where a shell would find it', async () => {
  const isProgram = (hostPath: string) => !hostPath.includes('missing')
  const search = (name: string, searchPath: string) => programsOnPath(name, { path: searchPath, isProgram, platform: 'linux' })
  // Relative entries (`.`, `rel`) and the empty one are passed over, `/missing` has no such
  // program, and the second `/a` adds no duplicate. The order of the path is kept, because callers
  // take the first match.
  expect(await search('tool', '/a:/missing:.::rel:/b:/a')).toEqual(['/a/tool', '/b/tool'])
  // An empty name finds nothing, and neither does a name with a slash, which is a path and not
  // something to search for.
  expect([await search('', '/a'), await search('./tool', '/a')]).toEqual([[], []])
  const onWindows = (name: string) => programsOnPath(name, { path: 'C:\\a;D:\\b', pathExt: '.COM;.EXE', platform: 'win32', isProgram })
  // Each folder is tried with every ending before the next folder, and the endings from `pathExt`
  // are added in lower case.
  expect(await onWindows('tool')).toEqual(['C:\\a\\tool.com', 'C:\\a\\tool.exe', 'D:\\b\\tool.com', 'D:\\b\\tool.exe'])
  // A name that already has one of the endings, in whatever case, is used as it is and gets no
  // second one.
  expect(await onWindows('tool.ExE')).toEqual(['C:\\a\\tool.ExE', 'D:\\b\\tool.ExE'])
  expect(await onWindows('a\\tool')).toEqual([])
})

test('only files that the system can start by itself run as programs', async () => {
  const { write, work } = createChatDisk()
  const file = (name: string, start: string | Buffer, mode = 0o755) => {
    const made = write(path.join(work, name), '')
    // `start` may be bytes, so it is written over the empty file that `write` has made. The mode
    // is set separately, so that the umask can't change it.
    writeFileSync(made, start)
    chmodSync(made, mode)
    return made
  }
  const natively = [file('a', '#!/bin/sh\n'), file('b', Buffer.from('cafebabe00', 'hex')), process.execPath]
  // In order: text without `#!`, a lone `#`, an empty file, a script without the right to execute,
  // a folder and a path where nothing is. A shell would interpret the first by itself, but the
  // system refuses to start it.
  const others = [file('c', 'echo hi\n'), file('d', '#'), file('e', ''), file('f', '#!/bin/sh\n', 0o644), work, path.join(work, 'none')]
  expect(await Promise.all([...natively, ...others].map((each) => runsNatively(each)))).toEqual([
    ...natively.map(() => true),
    ...others.map(() => false),
  ])
})

test('a batch file gets its arguments unchanged, or is not started', () => {
  // With `/s`, cmd takes off the first and the last quote of the command, hence the extra pair
  // around all of it. Inner quotes are doubled, and so is the backslash in `end\`, which would
  // otherwise escape the closing quote. `/d` skips AutoRun commands, and `/v:off` leaves `!`
  // alone.
  expect(batchFileArgs('C:\\a b.cmd', ['x&y', 'say "hi"', 'end\\'])).toEqual([
    '/d',
    '/s',
    '/v:off',
    '/c',
    '""C:\\a b.cmd" "x&y" "say ""hi""" "end\\\\""',
  ])
  // Quotes don't stop cmd from expanding `%PATH%`, and a line break ends the command. Such words
  // throw instead of arriving changed.
  for (const word of ['100%PATH%', 'two\nlines', 'wow!']) expect(() => batchFileArgs('a.bat', [word])).toThrow(/can't be given/)
})

test('the next pipes remove those that a killed app left', () => {
  const sandbox = createChatDisk().at('.config/Tesselwick/runtime/sandbox')
  // The number in a name is a process. No process has the id 999999999, while the parent of this
  // one is running, so its folder has to stay. A name without a process id goes too, and `temp` is
  // no pipe folder.
  for (const name of ['pipes-AbC123', 'pipes-999999999-x', `pipes-${process.ppid}-x`, 'temp'])
    mkdirSync(path.join(sandbox, name), { recursive: true })
  // The test has no use for the pipes, but open descriptors would outlast it.
  Object.values(openPipe()).forEach((descriptor) => closeSync(descriptor))
  const own = expect.stringMatching(`^pipes-${process.pid}-`)
  // `arrayContaining` accepts additional entries, so the count is what proves that the other two
  // folders are gone.
  expect(readdirSync(sandbox)).toHaveLength(3)
  expect(readdirSync(sandbox)).toEqual(expect.arrayContaining([own, `pipes-${process.ppid}-x`, 'temp']))
})

test('a stub prints its message literally, and fails', () => {
  const disk = createChatDisk()
  const bin = disk.at('.config/Tesselwick/runtime/bin')
  writeStub('gone', 'Use $(other) & `more` at 100%.\nOr ask.')
  // The stub is really run here. `execFileSync` throws because of the exit code, and its error
  // contains what the stub wrote to stderr.
  expect(() => execFileSync(path.join(bin, 'gone'), { stdio: 'pipe' })).toThrow('Use $(other) & `more` at 100%.\nOr ask.')
  // The batch file is only read, since it can't run everywhere: `%` becomes `%%` and `&` becomes
  // `^&`.
  writeStub('gone', '100% & more', 'win32')
  expect(readFileSync(path.join(bin, 'gone.cmd'), 'utf8')).toBe('@ECHO OFF\r\nECHO 100%% ^& more 1>&2\r\nEXIT /B 127\r\n')
})

test('a program gets the shell’s folder and environment, without the person’s own', async () => {
  const disk = createChatDisk()
  const project = path.join(disk.work, 'project/deep')
  mkdirSync(path.join(disk.work, 'project/.venv/bin'), { recursive: true })
  mkdirSync(project)
  // The virtual environment lies one level above the folder of the command, so it has to be found
  // by going up.
  disk.write(path.join(disk.work, 'project/.venv/pyvenv.cfg'), '')
  // Resolves each path to itself, so the folder expected below is exactly the one given.
  const fs = { realpath: async (given: string) => given } as never
  const exported = { PATH: '/mine:/usr/bin:/bin', GIT_DIR: '/x', GIT_AUTHOR_NAME: 'Person', TZ: 'Europe/Rome', KEEP: '1' }
  const { env, hostCwd } = await resolveCommandContext(CHAT, { cwd: project, env: new Map(Object.entries(exported)), fs })
  expect(hostCwd).toBe(project)
  const folders = env['PATH']?.split(':') ?? []
  // The order decides which program wins: the app's wrappers first, then what the agent added to
  // `PATH`, then the virtual environment, then the app's own programs. The system's folders aren't
  // among these four.
  expect(folders.slice(0, 4)).toEqual([
    expect.stringContaining('/preload/programs'),
    '/mine',
    path.join(disk.work, 'project/.venv/bin'),
    disk.at('.config/Tesselwick/runtime/bin'),
  ])
  // `GIT_DIR` was exported above and must not get through, or git would work on another repository
  // than that of the folder.
  expect(env).toMatchObject({
    KEEP: '1',
    TZ: 'Europe/Rome',
    TERM: 'dumb',
    VIRTUAL_ENV: path.join(disk.work, 'project/.venv'),
    GIT_DIR: undefined,
  })
  expect(env['GIT_AUTHOR_NAME']).not.toBe('Person')
  // The same exports on Windows: there `TZ` is left out, although it was kept above.
  const onWindows = await resolveCommandContext(CHAT, { cwd: project, env: new Map(Object.entries(exported)), fs }, 'win32')
  expect(onWindows.env).not.toHaveProperty('TZ')
  // Only some variables of the app's own environment are passed on. A key, the session bus and the
  // display are held back, and a variable that is set but empty is dropped.
  expect(
    inheritedEnv({ LANG: 'de', OPENAI_API_KEY: 'x', DBUS_SESSION_BUS_ADDRESS: 'x', DISPLAY: ':0', https_proxy: 'p', LC_ALL: '' }),
  ).toEqual({ LANG: 'de', https_proxy: 'p' })
  expect(gitSubprocessEnv({}, { platform: 'win32', gitProgram: '/app/git/bin/git', appPath: '/usr/bin' })).toMatchObject({
    PATH: '/app/git/bin:/usr/bin',
  })
  expect(gitSubprocessEnv({}, { platform: 'win32' })).not.toHaveProperty('GIT_CONFIG_NOSYSTEM')
})

test('a failure contains the program’s own output, and the sandbox’s part in it', () => {
  // A failed call without output on Linux, unless a case says otherwise.
  const notes = (file: string, stderr: string, more: Partial<Parameters<typeof withShimNotes>[0]> = {}) =>
    withShimNotes({ exitCode: 1, file, stderr, stdout: '', platform: 'linux', ...more }).stderr
  // `rg` exits with 1 when it finds nothing, so silence is no failure that needs a note.
  expect(notes('/usr/bin/rg', '')).toBe('')
  expect(notes('/bin/kill', 'kill: (7) - No such process')).toMatch(
    /^kill: \(7\) - No such process\nkill reaches only processes started in this same command/,
  )
  expect(notes('/usr/bin/chrome', 'No usable sandbox!\n')).toContain("won't run inside another sandbox")
  expect(notes('/usr/bin/xdg-open', '')).toContain('tesselwick window show')
  // With exit code 0 the text stays as it is, even though it mentions a failure.
  expect(notes('/usr/bin/open', '_LSOpen failed', { exitCode: 0, platform: 'darwin' })).toBe('_LSOpen failed')
  const tools = withShimNotes({
    exitCode: 0,
    file: '/usr/bin/xcode-select',
    stderr: 'no install could be requested',
    stdout: '',
    platform: 'darwin',
  })
  // Here the exit code 0 becomes 1, so the agent doesn't take the missing tools for a success.
  expect(tools).toMatchObject({ exitCode: 1, stderr: expect.stringContaining('Command Line Tools') })
  // The note names the path without its `\\?\` prefix.
  expect(packageScopeNote('Error: Cannot read package config \\\\?\\C:\\x\\package.json: operation not permitted')).toContain(
    '(C:\\x\\package.json)',
  )

  // No exit code, as for a program that never started.
  const never = { file: '/app/bin/uv', stdout: Buffer.alloc(0), stderr: '' }
  // The line that repeats the command is replaced, and the program's full path is cut to its name.
  expect(shimOutput({ ...never, shortMessage: 'Command failed: /app/bin/uv x\nspawn /app/bin/uv ENOENT' }, 'uv').stderr).toBe(
    'uv could not start.\nspawn uv ENOENT\n',
  )
  expect(shimOutput({ ...never, shortMessage: 'Command failed' }, 'uv').stderr).toBe('uv failed without diagnostic output.\n')
  // With an exit code the program did run, so its silence is left alone.
  expect(shimOutput({ ...never, exitCode: 1 }, 'rg').stderr).toBe('')
  // Each lone `\r` starts the line over, so only its last state, `100%`, remains. The `\r` of a
  // `\r\n` is a line ending and stays.
  expect(collapseProgress('10%\r50%\r100%\ndone\r\n')).toBe('100%\ndone\r\n')
})
