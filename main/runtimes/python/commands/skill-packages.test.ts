/*
 * Runs skills that bring their own Python or Node.js packages against a temporary chat disk, with
 * a fixture for uv and a local package registry. `openSkills` prepares the disk and settings and
 * hands out helpers that write skills and open shells. The Python test takes the same environments
 * through a series of states, so its steps depend on their order. The Node.js tests call
 * `ensureNodeEnvironment` themselves to control aborts and repeated failures, and the table at the
 * end checks how `projectArg` reads a command line.
 */
import { existsSync, mkdirSync, readdirSync, symlinkSync, utimesSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { broughtCommands } from '../../../shell/brought-commands.ts'
import { runtimeCommands } from '../../commands.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../../base/workspace-config.ts'
import { projectArg } from './uv.ts'
import { serveRegistry } from '../../node/commands/registry.fixture.ts'
import { CHAT, createChatDisk, SESSION } from '../../../shell/file-system/chat-disk.fixture.ts'
import { createChatShell } from '../../../shell/worker/chat-shell.ts'
import { PNPM_SCRIPT } from '../../../shell/environment/pnpm-script.ts'
import { writeState } from '../base/base-record.ts'
import { ensureVenv } from '../environments.ts'
import { MANAGED_PYTHON_VERSION } from '../../../shell/environment/python-tools-env.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { chatTools } from '../../../shell/environment/tool-folders.ts'
import { skillInstalls } from '../../skills/environments/environment.ts'
import { ensureNodeEnvironment } from '../../skills/environments/node-environment.ts'

broughtCommands.from(runtimeCommands).give()

function openSkills() {
  const disk = createChatDisk()
  const uvBinPath = path.join(import.meta.dirname, '../uv.fixture.py')
  // Copies the settings into a new object, so the one that was there before isn't changed.
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { uvBinPath, pnpmBinPath: PNPM_SCRIPT, nodeExecEnv: {} }))
  const runtime = runtimeLayout(getWorkspaceConfig().runtimeDir)
  mkdirSync(runtime.python, { recursive: true })
  // Keeps the refresh of the base packages from starting by itself.
  writeState({ failedAt: Date.now() })
  // Writes the files of a skill and returns its folder, which the tests use both in commands and
  // for opening a shell.
  const skill = (name: string, files: Record<string, string>) => {
    const folder = disk.at('Tesselwick/Skills', name)
    for (const [file, text] of Object.entries(files)) disk.write(path.join(folder, file), text)
    return folder
  }
  const shell = async (skillDir?: string) =>
    createChatShell({ chatId: CHAT, sessionId: SESSION, layout: await disk.layout(), ...(skillDir && { skillDir }) })
  return { disk, runtime, shell, skill }
}

test('a skill’s scripts run with its locked packages, and the agent’s own packages with the agent’s', async () => {
  const { disk, runtime, shell, skill } = openSkills()
  const files = { 'pyproject.toml': '', 'run.py': 'import alpha; print(alpha.release)' }
  const report = skill('report', { ...files, 'uv.lock': 'exclude-newer = "2026-12-01T00:00:00Z"\nalpha==1 --hash=sha256:0' })
  // Puts the same skill within reach under a second path, to show that a script started through a
  // link still gets the skill's packages.
  symlinkSync(report, disk.at('linked'))
  const { exec } = await shell(report)
  // Both calls start together, while no environment exists yet, so they also show that two first
  // uses get along. `-I` must not hide the packages.
  const runs = await Promise.all([exec(`python -I ${report}/run.py`), exec(`python3 ${disk.at('linked/run.py')}`)])
  expect(runs).toMatchObject([{ stdout: '1\n', stderr: '' }, { stdout: '1\n' }])
  // The temporary download folder is gone, and the chat's own cache wasn't used.
  expect(readdirSync(runtime.environments).filter((name) => name.startsWith('.'))).toEqual([])
  expect(existsSync(path.join(chatTools(CHAT).caches, 'uv'))).toBe(false)

  const venv = path.join(disk.work, '.venv')
  // Undefined means success: the agent's own environment now exists in the work folder.
  expect(await ensureVenv(CHAT, venv)).toBeUndefined()
  const packages = path.join(venv, 'lib', `python${MANAGED_PYTHON_VERSION}`, 'site-packages')
  // The agent's environment has no `alpha` of its own yet, and inline code gets release 1. Once a
  // copy with release 2 is written there, the same command prints 2.
  expect((await exec('python -c "import alpha; print(alpha.release)"')).stdout).toBe('1\n')
  disk.write(path.join(packages, 'alpha.py'), 'release = 2')
  disk.write(path.join(packages, 'beta.py'), 'release = 3')
  expect((await exec('python -c "import alpha; print(alpha.release)"')).stdout).toBe('2\n')
  // Now the skill's script runs while the agent has `alpha` 2 and `beta` 3. It prints `1 3`: the
  // locked `alpha` wins over the agent's, and `beta`, which the skill doesn't lock, comes from the
  // agent's packages.
  disk.write(path.join(report, 'run.py'), 'import alpha, beta; print(alpha.release, beta.release)')
  expect(await exec(`python ${report}/run.py`)).toMatchObject({ stdout: '1 3\n', stderr: '' })
  // The next build deletes what hasn't been used for long. Here the build fails and leaves nothing behind.
  const standing = readdirSync(runtime.environments)
  const unused = path.join(runtime.environments, '0123456789abcdef')
  mkdirSync(unused)
  // Sets all times back to 1970, also that of the report's environment. Only use from here on can
  // keep an environment.
  for (const name of readdirSync(runtime.environments)) utimesSync(path.join(runtime.environments, name), 0, 0)
  // Uses the report's environment again, which is why it outlives the coming cleanup. Nothing has
  // to be built, so the unused folder is still there afterwards.
  expect(await exec(`uv run --project ${report} ${report}/run.py`)).toMatchObject({ stdout: '1 3\n', stderr: '' })
  expect(existsSync(unused)).toBe(true)

  // No release of `gone` can be found, so the build for this skill fails. The failure must name
  // the skill and stop only its own script.
  const broken = skill('broken', { ...files, 'uv.lock': 'gone==1 --hash=sha256:0' })
  const { exec: withBroken } = await shell(broken)
  expect(await withBroken(`python ${broken}/run.py`)).toMatchObject({
    exitCode: 2,
    stderr: expect.stringMatching(/^The Python packages of the skill "broken" couldn't be set up: .*No solution found.*\n$/),
  })
  // Everything else goes on, also without packages of the agent's own.
  expect(await withBroken('python -c "print(1)"')).toMatchObject({ exitCode: 0, stdout: '1\n' })
  expect(await withBroken('cd "$TMPDIR" && python -c "print(2)"')).toMatchObject({ exitCode: 0, stdout: '2\n' })
  expect(readdirSync(runtime.environments)).toEqual(standing)
})

test('a skill’s Node.js packages are next to a copy of it that contains nothing from elsewhere and that no chat can change', async () => {
  const { disk, runtime, shell, skill } = openSkills()
  const registry = await serveRegistry(path.join(disk.root, 'registry'), disk.write, [
    { name: 'shout', files: { 'index.js': 'module.exports = "HELLO"' } },
  ])
  disk.write(disk.at('.npmrc'), `registry=${registry}\n`)
  // The lockfile has to carry the checksum and address under which the registry really serves the
  // package, so both are read from it first.
  const { versions } = (await (await fetch(`${registry}shout`)).json()) as {
    versions: Record<string, { dist: { integrity: string; tarball: string } }>
  }
  const { dist } = versions['1.0.0']
  const lines = [
    "lockfileVersion: '9.0'",
    'importers: { .: { dependencies: { shout: { specifier: 1.0.0, version: 1.0.0 } } } }',
    `packages: { shout@1.0.0: { resolution: { integrity: ${dist.integrity}, tarball: '${dist.tarball}' } } }`,
    'snapshots: { shout@1.0.0: {} }',
  ]
  const folder = skill('loud', {
    'package.json': '{"dependencies":{"shout":"1.0.0"}}',
    'pnpm-lock.yaml': lines.join('\n'),
    'lib/say.js': 'console.log(require("shout"))',
    'tests/a.js': '',
  })
  // This link stays inside the skill and is expected in the copy. The next one leads to a private
  // file outside, and `plan` must be missing from the listing below, as must the `tests` folder.
  symlinkSync('lib/say.js', path.join(folder, 'say.js'))
  symlinkSync(disk.write(disk.at('Private/plan'), 'SECRET'), path.join(folder, 'plan'))

  const stopped = new AbortController()
  // Two callers ask for the same environment at once, and only the first is stopped. It gets the
  // cancelled answer while the second still receives the finished folder.
  const both = [ensureNodeEnvironment(CHAT, stopped.signal, folder), ensureNodeEnvironment(CHAT, undefined, folder)]
  stopped.abort()
  // Nobody else knows that this goes on.
  await vi.waitFor(() => expect(skillInstalls({ kind: 'app' })).toMatchObject([{ kind: 'install', name: 'loud' }]))
  const [left, stayed] = await Promise.all(both)
  expect(skillInstalls({ kind: 'app' })).toEqual([])
  expect(left).toEqual({ error: { exitCode: 1, output: "Setting up the skill's packages was cancelled.\n" } })
  // If the setup failed, the error text takes the place of the folder, so the next assertion shows
  // the reason.
  const dir = 'dir' in stayed ? stayed.dir : JSON.stringify(stayed)
  expect(readdirSync(runtime.environments)).toEqual([path.basename(dir)])
  expect(readdirSync(dir).toSorted()).toEqual(['lib', 'node_modules', 'package.json', 'pnpm-lock.yaml', 'say.js'])
  const { exec } = await shell(dir)
  expect(await exec('node $TESSELWICK_SKILL/say.js')).toMatchObject({ stdout: 'HELLO\n' })
  // The command's own result is ignored. What counts is that no file has appeared on the disk.
  await exec(`sh -c 'echo x > ${dir}/planted'`)
  expect(existsSync(path.join(dir, 'planted'))).toBe(false)
}, 60_000)

test('without a network, a skill with Node.js packages fails soon, and then at once', async () => {
  const { disk, skill } = openSkills()
  disk.write(disk.at('.npmrc'), 'registry=http://127.0.0.1:9/\n')
  // The checksum needn't be real, because the download fails before there is anything to compare
  // it with.
  const lines = [
    "lockfileVersion: '9.0'",
    'importers: { .: { dependencies: { shout: { specifier: 1.0.0, version: 1.0.0 } } } }',
    'packages: { shout@1.0.0: { resolution: { integrity: sha512-abc } } }',
    'snapshots: { shout@1.0.0: {} }',
  ]
  const folder = skill('loud', { 'package.json': '{"dependencies":{"shout":"1.0.0"}}', 'pnpm-lock.yaml': lines.join('\n') })
  const first = await ensureNodeEnvironment(CHAT, undefined, folder)
  expect(first).toMatchObject({ error: { output: expect.stringContaining('fetch failed') } })
  const asked = Date.now()
  // The second call must give the same record within a second, so a recent failure is answered
  // from memory and not by another attempt.
  expect(await ensureNodeEnvironment(CHAT, undefined, folder)).toEqual(first)
  expect(Date.now() - asked).toBeLessThan(1000)
}, 30_000)

// The rows fix three rules: a value after `=` goes before the next word, the first of several
// options wins, and whatever follows `--` belongs to the started program.
test.each([
  ['run --project=a b', 'a'],
  ['run --directory a --project b', 'a'],
  ['run -- --project a', undefined],
])('uv %s', (line, project) => expect(projectArg(line.split(' '))).toBe(project))
