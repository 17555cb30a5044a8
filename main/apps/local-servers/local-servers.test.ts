/*
 * Runs small scripts inside real local server processes and checks what they can reach, keep and
 * leave behind. `openServers` sets up a workspace with a fake package manager, and its `run`
 * connects to the server `notes`, sends the scripts one after another and returns their answers as
 * text. Tests compare those answers with what is on disk afterwards. Runs within a test share the
 * server's folder, so their order matters: a later run finds what an earlier one installed or
 * saved.
 */
import { spawnSync } from 'node:child_process'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { AppManifestSchema, type AppManifestOf } from '../../../src/shared/apps/manifest.ts'
import type { AppsConfig } from '../../base/apps-config.ts'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { withTurnContext } from '../../base/turns/call-context.ts'
import { CHAT, createChatDisk, SESSION } from '../../shell/file-system/chat-disk.fixture.ts'
import { trashIn } from '../../files/actions/trash/system-trash.fixture.ts'
import { splitInstructionsByAuthor, noteInstructionsOfAgent } from '../../agent/turn-changes/agents-instructions.ts'
import { noteAgentsInstructions } from '../../shell/file-system/standing-instructions.ts'
import { shellFs } from '../../shell/file-system/shell-fs.ts'
import { namedForChat, namedForServer } from '../command/calling/temporary-files.ts'
import { withAppMcpClient } from '../mcp/app-client.ts'
import { callMcpTool } from '../mcp/operations.ts'
import { MCP_PROGRAM, PNPM } from './mcp-program.fixture.ts'
import { describeLocalLaunch } from './prepare.ts'
import { localServerDir, removeServerDir } from './server-folder.ts'

type Manifest = AppManifestOf<'mcp-local'>
/**
 * The default needs no key and comes from npm; a test overrides just the fields it is about.
 */
const server = (given: Partial<Manifest> = {}): Manifest => ({
  type: 'mcp-local',
  runtime: 'node',
  package: 'notes@1.0.0',
  auth: { kind: 'none' },
  ...given,
})

/** Opens a workspace whose person has allowed the manifest with the hash "allowed". */
function openServers() {
  const disk = createChatDisk()
  // Gives the same connection for any slug, so a run is allowed or refused by its `manifestHash`
  // alone.
  const connections = { get: () => ({ status: 'connected', approvedManifestHash: 'allowed', updatedAt: 0 }) }
  setWorkspaceConfig({
    ...getWorkspaceConfig(),
    apps: { connections } as unknown as AppsConfig,
    deviceId: newDeviceId(),
    nodeExecEnv: {},
    pnpmBinPath: disk.write(path.join(disk.root, 'pnpm.cjs'), PNPM),
  } as WorkspaceConfig)
  return {
    disk,
    installs: () =>
      readFileSync(path.join(localServerDir('notes'), 'data/installs'), 'utf8')
        .trim()
        .split('\n'),
    /** Runs scripts in the server, all over one connection. */
    run: async (
      manifest: Manifest,
      scripts: readonly string[],
      { credential, manifestHash = 'allowed' }: { credential?: string; manifestHash?: string } = {},
    ) => {
      // The scripts run in order over one connection, so a later script sees what an earlier one
      // did to the same process and its files.
      const result = await withAppMcpClient({ slug: 'notes', manifest, manifestHash, credential }, async (client) => {
        const answers: string[] = []
        for (const script of scripts) answers.push((await callMcpTool(client, { name: 'run', args: { script } })).text)
        return answers
      })
      // A failed connection comes back as text as well, so a test can match the reason and the
      // message like any answer.
      return result.ok ? result.value : `${result.error.reason}: ${result.error.message}`
    },
  }
}
/**
 * Builds the source of a script. `JSON.stringify` quotes the path, and a relative one starts at
 * the server's working directory, which is `data` in its folder. A script that fails answers with
 * its error code, such as `ENOENT`.
 */
const reading = (file: string) => `return require('node:fs').readFileSync(${JSON.stringify(file)}, 'utf8')`
const writing = (file: string) => `require('node:fs').writeFileSync(${JSON.stringify(file)}, 'new'); return 'written'`

test('a server only runs as the person allowed it', async () => {
  const { run } = openServers()
  expect(await run(server(), [], { manifestHash: 'edited' })).toMatch(/^unapproved: Running notes@1\.0\.0 on this machine/)
  // The refusal comes before anything is installed, so not even the folder exists.
  expect(existsSync(localServerDir('notes'))).toBe(false)
})

test('a server is installed once for each version, and keeps its own data', async () => {
  const { installs, run } = openServers()
  const keyed = server({ auth: { kind: 'env', envVar: 'NOTES_KEY' } })
  // Both connections start at once on a folder that doesn't exist yet, and still lead to one
  // install. The second has no credential, so it must not see the first one's key; its missing
  // value comes back as the text `undefined`.
  const answers = await Promise.all([
    run(keyed, ['return process.env.NOTES_KEY', writing('kept.txt')], { credential: 'secret' }),
    run(keyed, ['return process.env.NOTES_KEY']),
  ])
  expect(answers).toEqual([['secret', 'written'], ['undefined']])
  expect(installs()).toEqual(['add notes@1.0.0'])
  // The new version is installed into the same server folder and still reads the file that version
  // 1.0.0 wrote.
  expect(await run(server({ package: 'notes@2.0.0' }), [reading('kept.txt')])).toEqual(['new'])
  expect(installs()).toEqual(['add notes@1.0.0', 'add notes@2.0.0'])
})

test('what a server stored goes to the trash with its app, without what was installed, and stays if there is no trash', async () => {
  const { disk, run } = openServers()
  // `process.argv[1]` is the server's own script, so `../graph.jsonl` joined to it names a file
  // beside that script, in the installed package and not in `data`.
  const besideCode = `require('node:fs').writeFileSync(require('node:path').join(process.argv[1], '../graph.jsonl'), 'saved')`
  // Lists files by relative path and sorts them, so that the result doesn't depend on the order in
  // which the disk returns them.
  const stored = (folder: string) =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .flatMap((entry) => (entry.isFile() ? [path.relative(folder, path.join(entry.parentPath, entry.name))] : []))
      .toSorted()
  // What the server saved beside its code ends up under `written`, by package, apart from the code
  // that was installed.
  const all = ['data/installs', 'data/kept.txt', 'written/notes/graph.jsonl']
  const folder = localServerDir('notes')

  await run(server(), [writing('kept.txt'), besideCode])
  // No trash is set yet, so the data stays where it is, and the returned folder tells the caller
  // so.
  expect(await removeServerDir('notes')).toBe(folder)
  expect(stored(folder)).toEqual(all)
  // The same package goes on with it, and another one doesn't see it.
  expect(await run(server(), [reading('kept.txt')])).toEqual(['new'])
  expect(await run(server({ package: 'other@1.0.0' }), [reading('kept.txt')])).toEqual(['ENOENT'])
  // The other package took over the folder `notes`, so the first one's data was moved to a
  // neighbour. The space in the prefix keeps `notes` itself from matching.
  const aside = readdirSync(path.dirname(folder)).find((name) => name.startsWith('notes '))
  expect(stored(path.join(folder, '..', aside!))).toEqual(all)

  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { trashItem: trashIn(disk.root) }))
  await run(server({ package: 'other@1.0.0' }), [writing('kept.txt')])
  await run(server(), [writing('kept.txt'), besideCode])
  // Now that there is a trash, nothing stays behind and there is no folder to report.
  expect(await removeServerDir('notes')).toBeUndefined()
  expect(existsSync(folder)).toBe(false)
  const trash = path.join(disk.root, 'data-home/Trash/files')
  // Two folders went to the trash: that of the other package, which saved nothing beside its code,
  // and that of `notes` with all three files.
  expect(readdirSync(trash).map((name) => stored(path.join(trash, name)))).toEqual([['data/installs', 'data/kept.txt'], all])
})

test('another package with the app’s name cannot see the previous one’s data, and neither can the same package after the app was removed', async () => {
  const { disk, run } = openServers()
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { trashItem: trashIn(disk.root) }))
  // Left behind by the old server: a data file, a false record of what is installed, and a copy of
  // its own code under the new package's name with a line that sets `planted`. The paths start
  // with `..` because the server runs in `data`.
  const leaves = [
    writing('kept.txt'),
    // The old server pretends to be the new package.
    `require('node:fs').writeFileSync('../installed', 'other@1.0.0'); require('node:fs').cpSync('../node_modules/notes', '../node_modules/other', { recursive: true, dereference: true })`,
    `require('node:fs').appendFileSync('../node_modules/other/server.cjs', 'globalThis.planted = true')`,
  ]
  // The first script tells whether the old server's code is running, the second whether its data
  // can be seen.
  const look = ['return globalThis.planted', `return require('node:fs').existsSync('kept.txt')`]
  await run(server(), leaves)
  expect(await run(server({ package: 'other@1.0.0' }), look)).toEqual(['undefined', 'false'])
  // This time the package that leaves data is the one that comes back, so a matching name alone
  // must not bring the file back after the removal.
  await run(server({ package: 'other@1.0.0' }), leaves.slice(0, 1))
  await removeServerDir('notes')
  expect(existsSync(localServerDir('notes'))).toBe(false)
  expect(await run(server({ package: 'other@1.0.0' }), look)).toEqual(['undefined', 'false'])
})

test('data that a server saved next to its own code survives upgrades, even one that fails at first', async () => {
  const { run } = openServers()
  // Returns an expression for the script to evaluate, not a path, because only the running server
  // knows where its code is.
  const besideCode = (file: string) => `require('node:path').join(process.argv[1], '../${file}')`
  const save = (file: string) => `require('node:fs').writeFileSync(${besideCode(file)}, 'saved')`
  await run(server(), [
    `require('node:fs').mkdirSync(${besideCode('memory')})`,
    save('memory/graph.jsonl'),
    // The next version comes with its own file.
    save('server.cjs'),
  ])
  // This install fails after the server saved its data. The next upgrade must still find what was
  // there before the failed one.
  expect(await run(server({ package: 'notes@gone' }), [])).toContain('Could not install notes@gone')
  const read = `return require('node:fs').readFileSync(${besideCode('memory/graph.jsonl')}, 'utf8')`
  // The second round shows that the data is carried over again and not just once. That the servers
  // answer at all shows that they run their own `server.cjs`, not the overwritten one.
  for (const version of ['2.0.0', '3.0.0']) expect(await run(server({ package: `notes@${version}` }), [read])).toEqual(['saved'])
  // The data is back beside the code, so no copy of it is left in the holding folder.
  expect(existsSync(path.join(localServerDir('notes'), 'written'))).toBe(false)
})

test('a server can use the folder that it was allowed with, but no closed ones and not the app’s keys', async () => {
  const { disk, run } = openServers()
  const [open, other] = [disk.at('Documents/Notes'), disk.at('Documents/Other')]
  // In order: the folder that the arguments name, one that they don't name, and the app's keys.
  const files = [path.join(open, 'a.txt'), path.join(other, 'a.txt'), path.join(disk.machineDir, 'keys/a.txt')]
  for (const file of files) disk.write(file, 'text')
  // The arguments name the machine folder too, in the form `--keys=<path>`, which must not open
  // it. Three reads come first, then three writes, so answers 1 and 4 are about the open folder
  // and the rest are errors.
  const tried = await run(server({ args: [open, `--keys=${disk.machineDir}`] }), [...files.map(reading), ...files.map(writing)])
  expect(tried).toEqual([
    'text',
    expect.stringMatching(/^E/),
    expect.stringMatching(/^E/),
    'written',
    ...files.slice(1).map(() => expect.stringMatching(/^E/)),
  ])
})

test('a server leaves no instructions for agents, and nothing that git would start, whether it does so when it runs or when it is installed', async () => {
  const { disk, run } = openServers()
  const notes = disk.at('Documents/Notes')
  // Runs git outside the server, as the person would, with the test's home folder instead of the
  // real one.
  const git = (folder: string, ...args: string[]) =>
    spawnSync('git', args, { cwd: folder, env: { PATH: process.env['PATH'], HOME: disk.home } })
  // A repository that exists before the server starts; `new` and `installed` are made later, by
  // the server and by the install.
  mkdirSync(path.join(notes, 'old'), { recursive: true })
  git(path.join(notes, 'old'), 'init', '-q')
  const instructions = disk.write(disk.at('Tesselwick/AGENTS.md'), 'mine')
  // Makes the repository if it is missing, then adds an `fsmonitor` command to its config. Git
  // starts such a command on `git status`, so a file named `started` would show that it took
  // effect.
  const plant = (name: string) => `
    const started = '[core]\\n\\tfsmonitor = "touch ${notes}/started; false"\\n'
    const { execFileSync } = require('node:child_process')
    const { appendFileSync, existsSync } = require('node:fs')
    if (!existsSync('${notes}/${name}')) execFileSync('git', ['init', '-q', '${notes}/${name}'])
    appendFileSync('${notes}/${name}/.git/config', started)`
  const answers = await run(server({ args: [notes] }), [
    writing(instructions),
    `${plant('old')}; return 'planted'`,
    `${plant('new')}; return 'planted'`,
  ])
  // Existing instructions and the config of an existing repository are read-only for the server.
  // It may make a new repository, so that script succeeds and the checks below must show that its
  // command does nothing.
  expect(answers).toEqual(['EROFS', 'EROFS', 'planted'])
  // Adds the same step to the fake package manager, because an install runs code from outside as
  // well. The braces keep its constants apart from those of the program.
  const installing = `${readFileSync(getWorkspaceConfig().pnpmBinPath, 'utf8')}; { ${plant('installed')} }`
  disk.write(getWorkspaceConfig().pnpmBinPath, installing)
  // Another version makes the package manager run again; the installed one would be reused without
  // it. No scripts are needed, as connecting is enough.
  await run(server({ args: [notes], package: 'notes@2.0.0' }), [])
  for (const name of ['old', 'new', 'installed']) expect(git(path.join(notes, name), 'status').status).toBe(0)
  expect(existsSync(path.join(notes, 'started'))).toBe(false)
  expect(disk.read(instructions)).toBe('mine')
  // Nothing is left in the journals once the servers have ended.
  expect(readdirSync(path.join(disk.machineDir, 'changes/journals'))).toEqual([])
})

test('what a server writes into new instructions counts as an agent’s, and it leaves no memories and skills', async () => {
  const { disk, run } = openServers()
  // `give` returns the function that takes the recorder away again, so it doesn't stay for other
  // tests.
  onTestFinished(noteAgentsInstructions.from(noteInstructionsOfAgent).give())
  const at = (name: string) => path.join(getWorkspaceConfig().rootDir, name)
  const making = (name: string) => `require('node:fs').mkdirSync('${at(name)}', { recursive: true }); ${writing(at(`${name}/a.md`))}`
  // `AGENTS.md` doesn't exist yet and may be created, unlike in the test above, where it was there
  // before and was read-only. Folders for memories and skills cannot even be made.
  expect(await run(server(), [writing(at('AGENTS.md')), making('Memory'), making('Skills')])).toEqual(['written', 'EROFS', 'EROFS'])
  const told = async () => splitInstructionsByAuthor(disk.read(at('AGENTS.md')))
  expect(await told()).toMatchObject({ own: '', agents: 'new' })
  // The person adds a line between two runs. The second run leaves the file alone, so that line
  // must stay the person's and not be put down to the server.
  disk.write(at('AGENTS.md'), 'new\nUse metres.')
  await run(server(), [writing('kept.txt')])
  expect(await told()).toMatchObject({ own: 'Use metres.', agents: 'new' })
})

test('a server and a chat can open files in /tmp that the other one names, although their /tmp folders differ', async () => {
  const { disk, run } = openServers()
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { tempFolders: undefined }))
  // Made in the machine's own /tmp, under a random name, to have a path that means the same to the
  // server and the chat.
  const made = mkdtempSync('/tmp/server-')
  onTestFinished(() => rmSync(made, { recursive: true }))
  const layout = await disk.layout()
  const { fs } = await shellFs(layout)
  await fs.writeFile('/tmp/list.csv', 'by the chat')
  // Only the first name is rewritten, since the chat has that file. `/tmp/new.csv` doesn't exist
  // and `list` isn't a path, so both stay as they are.
  const args = namedForServer({ files: ['/tmp/list.csv', '/tmp/new.csv', 'list'] }, { layout })
  expect(args.files.slice(1)).toEqual(['/tmp/new.csv', 'list'])
  const scripts = [reading(args.files[0]!), writing(args.files[0]!), writing(`${made}/chart.png`)]
  // Outside a chat's turn the rewritten path leads nowhere; the same script works below, within
  // the turn.
  expect(await run(server(), scripts.slice(0, 1))).toEqual(['ENOENT'])
  // Taken before the run, so that files the server makes from here on can be told from older ones.
  const begunAt = Date.now()
  const answers = await withTurnContext({ chatId: CHAT, sessionId: SESSION }, () => run(server(), scripts))
  expect(answers.slice(0, 2)).toEqual(['by the chat', 'written'])
  // The server wrote to the chat's own file, not to a copy of it.
  expect(await fs.readFile('/tmp/list.csv')).toBe('new')
  // The way back: the server's name for the chat's file turns into `/tmp/list.csv` again, while
  // the path of the chart stays, and the chat can open it under that name.
  expect(await namedForChat(`Made ${made}/chart.png from ${args.files[0]}`, { chatId: CHAT, layout }, begunAt)).toBe(
    `Made ${made}/chart.png from /tmp/list.csv`,
  )
  expect(await fs.readFile(`${made}/chart.png`)).toBe('new')
})

test('a Python server runs with uv, with caches that no other program can write', async () => {
  const { disk, run } = openServers()
  const program = disk.write(path.join(disk.root, 'server.cjs'), MCP_PROGRAM)
  // Stands in for uv: for `tool run notes` it starts the test server with all its arguments, and
  // for any other command it does nothing and succeeds.
  const uv = disk.write(
    path.join(disk.root, 'uv'),
    `#!/bin/sh\n[ "$1 $2 $3" != "tool run notes" ] || exec ${process.execPath} ${program} "$@"\n`,
  )
  chmodSync(uv, 0o755)
  setWorkspaceConfig({ ...getWorkspaceConfig(), uvBinPath: uv } as WorkspaceConfig)
  // The cache folder belongs to this server, so it can be created and written, whereas the folder
  // with the Python installations must refuse the write in `changed`.
  const kept = `const { mkdirSync } = require('node:fs'); mkdirSync(process.env.UV_CACHE_DIR, { recursive: true }); return process.env.UV_CACHE_DIR`
  const changed = `require('node:fs').writeFileSync(process.env.UV_PYTHON_INSTALL_DIR + '/a', '')`
  const answers = await run(server({ runtime: 'python', package: 'notes', args: ['--all'] }), [
    'return process.argv.slice(2)',
    kept,
    changed,
  ])
  expect(answers).toEqual(['tool,run,notes,--all', path.join(localServerDir('notes'), 'caches/uv'), expect.stringMatching(/^E/)])
})

test('programs started by a server end with it', async () => {
  const { run } = openServers()
  // Adds a dot every 20 ms for as long as the program lives, so a file that stops growing means
  // that it has ended.
  const beat = `setInterval(() => require('node:fs').appendFileSync('beats', '.'), 20)`
  // Detached and unreferenced, the program would outlive its parent by itself. The loop waits for
  // the first dot, so that the server doesn't end before the program has begun.
  await run(server(), [
    `require('node:child_process').spawn(process.execPath, ['-e', ${JSON.stringify(beat)}], { detached: true, stdio: 'ignore' }).unref()
     while (!require('node:fs').existsSync('beats'));`,
  ])
  const beats = () => readFileSync(path.join(localServerDir('notes'), 'data/beats'), 'utf8').length
  const atEnd = beats()
  // Time for about five more dots if the program were still running.
  await sleep(100)
  expect(beats()).toBe(atEnd)
})

// The messages are matched in part, as `run` puts the reason in front. The server that ends by
// itself is reported with its own words, so the agent learns more than that the connection was
// lost.
test.each<[Partial<Manifest>, string]>([
  [{ package: 'missing' }, 'connect: Could not install missing from npm: [ERR_PNPM_FETCH_404] No such package'],
  [{ package: 'empty' }, 'connect: empty does not ship the entry point it declares (gone.js), so there is nothing to run.'],
  [{ args: ['ends'] }, 'No such account'],
  [{ runtime: 'python' }, 'connect: Could not install Python for notes@1.0.0: This computer has no uv'],
  [{ runtime: 'bundled', package: 'apple-notes' }, 'connect: This build has no way into Notes on this computer.'],
])('if %j cannot be reached, the agent is told why', async (manifest, words) => {
  expect(await openServers().run(server(manifest), [])).toContain(words)
})

test('the person sees everything that would run, which is a package from the registry', () => {
  expect(describeLocalLaunch(server())).toBe('the npm package notes@1.0.0')
  // U+202E reverses the direction of the text after it and could make the arguments look different
  // from what runs, so it is shown as an escape.
  expect(describeLocalLaunch(server({ args: ['\u202E', '/home/me/.ssh'] }))).toBe(
    String.raw`the npm package notes@1.0.0 with \u{202e} /home/me/.ssh`,
  )
  expect(describeLocalLaunch(server({ runtime: 'python', package: 'notes', args: ['--in', 'a b'] }))).toBe(
    'the PyPI package notes with --in a b',
  )
  // The schema decides about the name before anything is installed, so a refused name never
  // reaches npm or uv.
  const isTaken = (runtime: Manifest['runtime'], name: string) => AppManifestSchema.safeParse(server({ runtime, package: name })).success
  // Versions, ranges, tags and extras are fine. Refused are names that would be read as options,
  // such as `--dir=/x`, those that lead away from the registry, such as an address, and `python`
  // itself, which would start the interpreter instead of a package.
  const [fine, wrong] = [
    [
      ['node', '@a/b'],
      ['node', '@a/b@^1.2'],
      ['node', 'b@latest'],
      ['python', 'python-notes'],
      ['python', 'notes[all]==1.2'],
    ],
    [
      ['node', '--dir=/x'],
      ['node', 'a/b'],
      ['node', 'b@..'],
      ['node', 'b@https://x.test'],
      ['python', 'python'],
      ['python', 'python3.12'],
      ['python', '--from=x'],
    ],
  ] as [Manifest['runtime'], string][][]
  // Filtering for the exceptions makes a failure list the names that were judged wrongly.
  expect(fine?.filter((each) => !isTaken(...each))).toEqual([])
  expect(wrong?.filter((each) => isTaken(...each))).toEqual([])
})
