import { chmodSync, existsSync, readdirSync, rmSync, statSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../../base/workspace-config.ts'
import { CommandRuns, withCommandRuns } from '../../command-runs.ts'
import { CHAT, createChatDisk, rule, SESSION } from '../../file-system/chat-disk.fixture.ts'
import { createChatShell } from '../../worker/chat-shell.ts'
import { coreUtilityCommands } from './core-utility-commands.ts'
import { findNamingItsPrograms, quietRefusedFolders } from './find.ts'
import { operandRefusals } from './operand-refusals.ts'
import { CORE_UTILITY_ROUTES, sortOutput, splitPrefix } from './routes.ts'
import { coreutilsLinks, startingProgramsEnv } from './starting-programs.ts'
import { scanXargs } from './core-utility-commands.ts'

const configure = (more: Partial<WorkspaceConfig>) => setWorkspaceConfig({ ...getWorkspaceConfig(), ...more })
const words = (line: string) => (line ? line.split(' ') : [])

test('what is written, started and searched is recognised from the arguments', () => {
  const outputs = ['-o', 'in -oout', '-o a --output=b --output c', '-ro out in', '-k2o in', '-to in', '--outp out', 'in -- -o x'].map(
    (line) => sortOutput(words(line)),
  )
  expect(outputs).toEqual([[], ['out'], ['a', 'b', 'c'], ['out'], [], [], ['out'], []])
  const prefixes = ['in', 'in p', '-5 in p', '-l 5 in p', '-l5 in p', '-dl 5 in p', '--lines 5 in p', '--lines=5 in p', '- p', '-- -a -b']
  expect(prefixes.map((line) => splitPrefix(words(line)))).toEqual(['x', 'p', 'p', 'p', 'p', 'p', 'p', 'p', 'p', '-b'])

  const scanned = [
    '-n 1 echo a',
    '-n1 echo',
    '-0r -I {} sh -c x',
    '-i rm',
    '-rP4 echo',
    '-nP echo',
    '--max-procs=2 echo',
    '--max-args 2 -- -x',
    '-r',
    '--',
  ]
  expect(scanned.map((line) => scanXargs(words(line)))).toEqual([
    { parallel: false, command: 'echo', commandAt: 2 },
    { parallel: false, command: 'echo', commandAt: 1 },
    { parallel: false, command: 'sh', commandAt: 3 },
    { parallel: false, command: 'rm', commandAt: 1 },
    { parallel: true },
    { parallel: false, command: 'echo', commandAt: 1 },
    { parallel: true },
    { parallel: false, command: '-x', commandAt: 3 },
    { parallel: false },
    { parallel: false },
  ])
})

test('on Windows, find and xargs start the app’s programs, but never its ripgrep', async () => {
  createChatDisk()
  configure({ uutilsDir: 'C:\\app\\uutils' })
  const env = startingProgramsEnv(
    { path: 'C:\\App\\rg;C:/Windows/System32;c:\\app\\RG\\', KEEP: '1' },
    { platform: 'win32', links: 'C:\\links', rgProgram: 'C:\\app\\rg\\rg.exe' },
  )
  expect(env).toEqual({ path: 'C:\\links;C:\\app\\uutils;C:\\Windows\\System32', KEEP: '1' })
  expect(startingProgramsEnv({}, { platform: 'win32' })).toEqual({ Path: 'C:\\app\\uutils' })
  const isProgram = (file: string) => /\\(?:echo|grep)\.exe$/.test(file)
  const line = words('. -exec echo grep {} ; -name echo -execdir grep x {} + -ok other ; -exec')
  expect(await findNamingItsPrograms(line, { path: 'C:\\links;D:\\x', isProgram })).toEqual(
    words('. -exec C:\\links\\echo.exe grep {} ; -name echo -execdir C:\\links\\grep.exe x {} + -ok other ; -exec'),
  )
})

test('find’s errors do not mention what the person keeps closed', () => {
  const quiet = (stderr: string, platform: NodeJS.Platform = 'linux') =>
    quietRefusedFolders({ stderr, platform, isClosed: (folder) => folder.startsWith('/closed'), spell: (folder) => folder })
  const own = "find: ‘/own’: Permission denied\nfind: '/x': Operation not permitted\n"
  expect(quiet(own)).toBe(own)
  expect(quiet(`find: ‘/closed/a’: Permission denied\n${own}`)).toBe(`${own}find: left out 1 folder the person keeps closed\n`)
  expect(quiet('find: /closed: Permission denied (os error 13)\n'.repeat(3))).toBe('find: left out 3 folders the person keeps closed\n')
  expect(quiet(own, 'darwin')).toMatch(/^find: ‘\/own’: Permission denied\nfind: "\/x" is in a folder that macOS keeps private.*\n$/)
})

test('files that a core utility reads or writes must follow the rules', async () => {
  const disk = createChatDisk()
  const secret = disk.write(disk.at('Closed/secret'), 'SECRET')
  disk.set({ folders: [rule(disk.at('Closed'), 'never'), rule(disk.at('Read'), 'readOnly')] })
  const readOnly = disk.write(disk.at('Read/file'), 'text')
  symlinkSync(secret, path.join(disk.work, 'link'))
  symlinkSync(secret, path.join(disk.work, '-link'))
  const layout = await disk.layout()
  const refusedAt = (line: string) => {
    const [name = '', ...args] = words(line)
    const route = CORE_UTILITY_ROUTES.find((each) => each.name === name)
    if (!route) throw new Error(`${name} is not routed`)
    return operandRefusals({ route, args, layout, resolvePath: (given) => path.resolve(disk.work, given) }).map(({ at }) => at)
  }
  expect(refusedAt(`grep a/b ${secret} own link`)).toEqual([1, 3])
  expect(refusedAt('cat -link')).toEqual([])
  expect(refusedAt('cat -- -link -')).toEqual([1])
  expect(refusedAt(`basename ${secret}`)).toEqual([])
  expect(refusedAt(`sort ${readOnly}`)).toEqual([])
  expect(refusedAt(`sort ${readOnly} -o ${readOnly}`)).toEqual([0, 2, 3])
  expect(refusedAt(`sort -uo${readOnly}`)).toEqual([1])
  expect(refusedAt(`uniq -f 1 own ${readOnly}`)).toEqual([3, 4])
  expect(refusedAt(`split own ${readOnly}`)).toEqual([1, 2])
})

/** Gives the app its own core utilities. */
function addUtilities(disk: ReturnType<typeof createChatDisk>) {
  const uutilsDir = path.join(disk.root, 'app/uutils')
  const program = (name: string, text: string) => chmodSync(disk.write(path.join(uutilsDir, name), `#!/bin/sh\n${text}\n`), 0o755)
  program('coreutils', 'if [ "$1" = --list ]; then echo "[ cat sort wc"; else PATH=/usr/bin:/bin exec "$@"; fi')
  program('grep', 'exec /usr/bin/grep "$@"')
  program('xargs', 'exec /usr/bin/xargs "$@"')
  configure({ uutilsDir, uutilsOutsideSandbox: true })
  return uutilsDir
}

test.runIf(process.platform === 'linux')('there is a program for each of the app’s core utilities, made once', async () => {
  const disk = createChatDisk()
  const uutilsDir = addUtilities(disk)
  const links = disk.at('.config/Tesselwick/runtime/bin/uutils-links')
  disk.write(path.join(links, 'cat.exe'), 'of another build')
  expect(await coreutilsLinks()).toBe(links)
  const sizes = readdirSync(links).map((name) => [name, statSync(path.join(links, name)).size])
  const { size } = statSync(path.join(uutilsDir, 'coreutils'))
  expect(sizes).toEqual([
    ['cat.exe', size],
    ['wc.exe', size],
  ])
  rmSync(links, { recursive: true })
  expect([await coreutilsLinks(), existsSync(links)]).toEqual([links, false])
})

test.runIf(process.platform === 'linux')(
  'the app’s core utilities are used if they exist, and outside the sandbox if that is safe',
  async () => {
    const disk = createChatDisk()
    expect(coreUtilityCommands({ chatId: CHAT, layout: await disk.layout() })).toEqual([])
    addUtilities(disk)
    disk.write(path.join(disk.work, 'notes'), 'b\na\n')
    const layout = await disk.layout()
    const run = async (command: string, isReviewed = () => true) => {
      const commands = coreUtilityCommands({ chatId: CHAT, layout, isReviewed })
      const shell = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout }, { commands })
      const runs = new CommandRuns()
      // The comment at the end makes the computer's own bash run the command.
      const { stderr, stdout } = await withCommandRuns(runs, () => shell.exec(`${command} # jobs`))
      return [stdout + stderr, ...runs.rows().map(({ name, sandbox }) => `${name} ${sandbox}`)]
    }
    expect(await run('wc -l notes')).toEqual(['2 notes\n', 'wc skipped'])
    expect(await run('wc -l notes > count; cat count')).toEqual(['2 notes\n', 'wc bwrap', 'cat skipped'])
    expect(await run('sort notes | grep -c a')).toEqual(['1\n', 'sort skipped', 'grep skipped'])
    expect(await run('grep -H a notes')).toEqual(['notes:a\n', 'grep skipped'])
    expect(await run('sort -o notes notes; cat notes')).toEqual(['a\nb\n', 'sort bwrap', 'cat skipped'])
    expect(await run('cat notes | xargs -n 1 git --version | head -c 3')).toEqual([
      'git',
      'cat skipped',
      'git bwrap',
      'xargs undefined',
      'head skipped',
    ])
    // If a program has changed since it was checked, it starts in the sandbox.
    const answers = [true]
    expect(await run('wc -l notes', () => answers.pop() ?? false)).toEqual(['2 notes\n', 'wc bwrap'])
  },
  60_000,
)
