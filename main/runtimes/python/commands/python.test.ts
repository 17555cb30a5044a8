/*
 * Runs `python`, `pip` and `uv` in a chat's shell, with a fixture in place of uv, and checks which
 * interpreter and base packages they get. `openShell` points the workspace config at a fresh
 * setup, so it comes first in each test. Tests then steer the outcome with files in
 * `runtime.python`, such as `release` and `offline`, and count uv's runs in the log that `runsOf`
 * reads. The refresh keeps some state in its module, which outlasts a single test.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { copyFileSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { broughtCommands } from '../../../shell/brought-commands.ts'
import { runtimeCommands } from '../../commands.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../../base/workspace-config.ts'
import { CHAT, createChatDisk, SESSION } from '../../../shell/file-system/chat-disk.fixture.ts'
import { createChatShell } from '../../../shell/worker/chat-shell.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { hasPythonBaseFailed, pythonBaseDir, writeState } from '../base/base-record.ts'
import { askForPythonBaseRefresh, refreshPythonBase } from '../base/refresh-base.ts'
import { ensureVenv } from '../environments.ts'
import { MANAGED_PYTHON_VERSION } from '../../../shell/environment/python-tools-env.ts'
import { runUvCommand } from '../run-uv.ts'
import { fetchUv } from '../uv/install-uv.ts'
import { fetchProgram } from '../../../shell/fetched-programs.ts'
import { withinCall } from '../../../base/turns/call-context.ts'
import { chatTools } from '../../../shell/environment/tool-folders.ts'

broughtCommands.from(runtimeCommands).give()

const UV = path.join(import.meta.dirname, '../uv.fixture.py')

/**
 * Records a failed refresh at the present time, so `isRefreshDue` says no for an hour. Tests that
 * want new packages call `refreshPythonBase` themselves, which doesn't ask whether a refresh is
 * due.
 */
async function openShell(uv = UV) {
  const disk = createChatDisk()
  const given = getWorkspaceConfig()
  // With letters beyond ASCII in the path, `lineFor` has to write a line of code instead of the
  // plain folder: the instrument becomes `\U0001f3b7`.
  const runtimeDir = path.join(given.runtimeDir, 'Zoë 🎷')
  // An absolute `uv` stays as it is. A relative one, such as `bin/uv`, is looked up in the runtime
  // folder.
  const config = { ...given, uvBinPath: path.resolve(runtimeDir, uv), nodeExecEnv: {}, runtimeDir }
  // Has to come before the layout and `writeState`, which both find their folders through the
  // config.
  setWorkspaceConfig(config)
  const runtime = runtimeLayout(getWorkspaceConfig().runtimeDir)
  const shell = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout: await disk.layout() })
  const runsOf = (folder: string) => readFileSync(path.join(folder, 'uv/runs'), 'utf8').trim().split('\n')
  mkdirSync(runtime.python, { recursive: true })
  // Keeps the refresh from starting by itself.
  writeState({ failedAt: Date.now() })
  return { disk, runtime, runsOf, run: (command: string) => shell.exec(command) }
}

/**
 * The two prefixes differ only inside a virtual environment, so `True` means an environment and
 * `False` an interpreter used directly.
 */
const WHICH = `-c 'import sys; print(sys.prefix != sys.base_prefix, sys.executable)'`

test('python is the managed one, or that of the nearest environment, which is created again if its own Python is gone', async () => {
  const { disk, run, runsOf, runtime } = await openShell()
  const managed = path.join(runtime.python, `cpython-${MANAGED_PYTHON_VERSION}.0-fixture`)
  expect(await run(`python3 ${WHICH}`)).toMatchObject({ stdout: `False ${managed}/bin/python3\n`, stderr: '' })

  const venv = path.join(disk.work, 'project/.venv')
  // An empty `.venv` lies nearer to the working folder. It must be passed over in favour of the
  // real environment in `project`.
  mkdirSync(path.join(disk.work, 'project/src/.venv'), { recursive: true })
  expect(await ensureVenv(CHAT, venv)).toBeUndefined()
  const here = `cd project/src; python ${WHICH}`
  expect(await run(here)).toMatchObject({ stdout: `True ${venv}/bin/python\n`, stderr: '' })

  rmSync(path.join(venv, 'bin/python'))
  symlinkSync('/gone/python3', path.join(venv, 'bin/python'))
  // Two commands find the broken environment at the same time. Both must get a working one.
  const both = await Promise.all([run(here), run(here)])
  expect(both.map(({ stdout }) => stdout)).toEqual([`True ${venv}/bin/python\n`, `True ${venv}/bin/python\n`])
  // One run for `ensureVenv` above and one for the repair, which the two commands share.
  expect(runsOf(chatTools(CHAT).caches).filter((line) => line.startsWith('venv'))).toHaveLength(2)

  expect(await run('cd project && pip install x')).toMatchObject({ exitCode: 0 })
  // Each command starts in the work folder again, despite the `cd` before, and there is no
  // environment there. Both programs print the hint, hence two lines.
  expect(await run('pip3 install x; uv pip install x')).toMatchObject({
    stderr: expect.stringMatching(/^(There is no virtual environment .*\n){2}$/),
  })
  expect((await run('pip --version | tr a-z A-Z')).stdout).toBe('PIP (VIA UV; UV FIXTURE) FROM .VENV\n')

  const other = await runUvCommand({ chatId: CHAT, args: ['venv', '--python', '3.9', 'old'] })
  expect(other).toMatchObject({ exitCode: 2, combined: expect.stringContaining(`Only Python ${MANAGED_PYTHON_VERSION} is available`) })
})

test('environments use the newest working base packages, and a chat cannot redirect the link to them', async () => {
  const { disk, run, runtime } = await openShell()
  const releaseIs = (release: string) => writeFileSync(path.join(runtime.python, 'release'), release)
  // Takes just names shaped like `SET_NAME`, since the cache and the record lie in the same
  // folder.
  const sets = () => readdirSync(runtime.pythonBase).filter((name) => /^[0-9a-f]{32}$/.test(name))
  const show = `python -c 'import numpy; print(numpy.release)'`
  const venv = path.join(disk.work, '.venv')

  expect(await refreshPythonBase()).toBeUndefined()
  expect(await ensureVenv(CHAT, venv)).toBeUndefined()
  expect(await run(show)).toMatchObject({ stdout: '1\n', stderr: '' })
  // In this locale Python may not read the folder's letters from the link file, so this passes
  // only if the link is pure ASCII.
  expect(await run(`LC_ALL=C ${show}`)).toMatchObject({ stdout: '1\n', stderr: '' })

  const first = pythonBaseDir()
  // In another folder, a chat could add its own code to what is compiled, for a Python without a sandbox.
  expect(readdirSync(path.join(first!, 'numpy'))).toContain('__pycache__')
  // The new set installs but fails to load, so it never gets its final name.
  releaseIs('broken')
  expect(await refreshPythonBase()).toMatchObject({ exitCode: 1, output: expect.stringContaining('broken') })
  // `writeState` merges `failedAt` into the record and leaves `set` alone, so chats keep the first
  // set.
  expect([pythonBaseDir(), hasPythonBaseFailed(), sets().length]).toEqual([first, true, 1])

  const packages = path.join(venv, 'lib', `python${MANAGED_PYTHON_VERSION}`, 'site-packages')
  // Files left by programs that were killed while they wrote the link.
  for (let pid = 1; pid < 9; pid++) writeFileSync(path.join(packages, `tesselwick-base.pth.${pid}.tmp`), '')
  releaseIs('2')
  expect(await refreshPythonBase()).toBeUndefined()
  // Success drops `failedAt`, as JSON omits undefined fields. The set before the new one stays for
  // running programs.
  expect([hasPythonBaseFailed(), sets().length]).toEqual([false, 2])
  // The environment is the old one: its link no longer matches the current set, so using it
  // rewrites the link.
  expect((await run(show)).stdout).toBe('2\n')
  // Nothing is new, and a program may still run with the first set.
  expect(await refreshPythonBase()).toBeUndefined()
  expect(sets()).toContain(path.basename(first!))
  // The third set keeps itself and the second, its `earlier`. Only now may the first one go.
  releaseIs('3')
  await refreshPythonBase()
  expect(sets()).not.toContain(path.basename(first!))

  const outside = disk.at('Elsewhere')
  mkdirSync(outside)
  rmSync(packages, { recursive: true })
  // The folder still seems to exist through the link, so `linkPythonBase` goes on to write. The
  // writing program has only the chat's access and must fail, without leaving even a temporary
  // file outside.
  symlinkSync(outside, packages)
  await run(show)
  expect(readdirSync(outside)).toEqual([])
})

test('if refreshing the base packages fails on a full disk, not every command tries it again', async () => {
  const { runsOf, runtime } = await openShell()
  const record = path.join(runtime.pythonBase, 'refreshes.json')
  // Without the recorded failure, a refresh is due again.
  rmSync(record)
  // A folder in its place keeps the file from being written.
  mkdirSync(path.join(record, 'full'), { recursive: true })
  // The refresh fails for lack of Python, and then recording that failure throws as well. Only
  // this second error reaches `captureException`.
  writeFileSync(path.join(runtime.python, 'offline'), '')
  const captureException = vi.fn<(error: unknown) => void>()
  setWorkspaceConfig({ ...getWorkspaceConfig(), captureException })
  // Afterwards `restsUntil` lies an hour ahead. As it belongs to the module, it also holds for the
  // tests below.
  askForPythonBaseRefresh()
  await vi.waitFor(() => expect(captureException).toHaveBeenCalledOnce())
  askForPythonBaseRefresh()
  // A second refresh wouldn't be awaited by anyone, so give it time to show up in the log.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(runsOf(runtime.buildCaches)).toHaveLength(1)
})

/**
 * The managed Python has `fixture` in its path, so a path without it is taken for the computer's
 * own.
 */
const COMPUTERS = { exitCode: 0, stdout: expect.stringMatching(/^False (?!.*fixture)/), stderr: '' }

test('without a network, python stays the computer’s own, and only one command in ten minutes tries to install another', async () => {
  const { run, runsOf, runtime } = await openShell()
  writeFileSync(path.join(runtime.python, 'offline'), '')
  for (let times = 0; times < 2; times++) expect(await run(`python3 ${WHICH}`)).toMatchObject(COMPUTERS)
  expect(runsOf(runtime.buildCaches)).toHaveLength(1)
  rmSync(path.join(runtime.python, 'offline'))
  // The inner `Date.now()` still reads the real clock. From then on, time stands still ten minutes
  // ahead.
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 10 * 60_000)
  onTestFinished(() => now.mockRestore())
  expect((await run(`python3 ${WHICH}`)).stdout).toContain('fixture')
})

/** Serves an archive like those of uv, which contains the fixture. */
async function servedUv(folder: string, version: string) {
  const inside = path.join(folder, 'uv-x86_64-unknown-linux-gnu')
  mkdirSync(inside, { recursive: true })
  copyFileSync(UV, path.join(inside, 'uv'))
  // `-C` makes the paths in the archive begin with the inner folder instead of the whole temporary
  // path.
  execFileSync('tar', ['-czf', path.join(folder, 'uv.tar.gz'), '-C', folder, path.basename(inside)])
  const bytes = readFileSync(path.join(folder, 'uv.tar.gz'))
  const server = createServer((_, response) => response.end(bytes))
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const archive = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const artifact = { file: 'uv.tar.gz', sha256: createHash('sha256').update(bytes).digest('hex') }
  return { name: 'uv', version, archive, artifacts: { [`${process.platform}-${process.arch}`]: artifact } }
}

test('an open chat gets uv and its Python when it first needs them, and later a newer uv', async () => {
  const { disk, run, runtime } = await openShell('bin/uv')
  mkdirSync(runtime.bin, { recursive: true })
  const release = await servedUv(path.join(disk.root, 'archive'), '1.2.3')
  // A wrong checksum must be refused. The download shown further down proves that nothing was
  // installed by this attempt.
  const wrong = { ...release, artifacts: { [`${process.platform}-${process.arch}`]: { file: 'uv.tar.gz', sha256: 'f00' } } }
  await expect(fetchUv(() => {}, wrong)).rejects.toThrow('SHA-256')
  const takeBack = fetchProgram.from((_, progress) => fetchUv(progress, release)).give()
  onTestFinished(takeBack)

  let shown = ''
  // Progress goes to the call's `outputSink`, so the command's own `stderr` stays empty.
  const first = await withinCall({ outputSink: (text) => void (shown += text) }, () => run(`python3 ${WHICH}`))
  expect(first).toMatchObject({ stdout: expect.stringMatching(/^False .*fixture/), stderr: '' })
  expect(shown).toMatch(/^Downloading uv 1\.2\.3, once .*\nUnpacking…\nInstalled uv 1\.2\.3 in \d+s\.\nInstalling Python /s)
  // uv must be found both by the chat's shell and by a real program that it starts.
  expect((await run('uv --version; /bin/sh -c "uv --version"')).stdout).toBe('uv fixture\nuv fixture\n')
  // Programs can read the folder but not change it.
  const place = path.join(runtime.uv, '1.2.3')
  expect((await run(`/bin/sh -c 'ls "${place}"; echo > "${place}/uv"'`)).stdout).toBe('uv\n')
  expect(readFileSync(path.join(place, 'uv'))).toEqual(readFileSync(UV))

  // Installing a newer version removes the folder of the older one.
  await fetchUv(() => {}, await servedUv(path.join(disk.root, 'newer'), '1.3.0'))
  expect(readdirSync(runtime.uv).filter((name) => /^\d/.test(name))).toEqual(['1.3.0'])
  expect((await run('uv --version')).stdout).toBe('uv fixture\n')
})

test('without uv, python is the computer’s own', async () => {
  const { run } = await openShell('/nowhere/uv')
  expect(await run(`python3 ${WHICH}`)).toMatchObject(COMPUTERS)
  // 127 is the usual exit code of shells for a command that isn't found.
  expect(await runUvCommand({ chatId: CHAT, args: ['--version'] })).toMatchObject({
    exitCode: 127,
    combined: expect.stringContaining('no uv'),
  })
})
