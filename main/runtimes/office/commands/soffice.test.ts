/*
 * Runs `soffice` through the worker shell, as an agent would, on a temporary chat disk. Two tests
 * put a scripted program in front of the PATH, so they check what the command adds: the profile,
 * the exit codes, the path rules and the install on demand. The last one needs a real LibreOffice
 * and is skipped where there is none. `openShell` gives each test its own disk and a `run`
 * function, and its config changes are merged into the current workspace config.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../../base/workspace-config.ts'
import { withinCall } from '../../../base/turns/call-context.ts'
import { fetchProgram } from '../../../shell/fetched-programs.ts'
import { installOffice } from '../install.ts'
import { servedRelease, writeScriptedOffice } from '../office.fixture.ts'
import { OFFICE_VERSION } from '../release.ts'
import { CHAT, createChatDisk, SESSION } from '../../../shell/file-system/chat-disk.fixture.ts'
import { createRemoteBash, setBashWorkerFactory } from '../../../shell/worker/remote-bash.ts'
import { startBashWorker } from '../../../shell/worker/start-worker.ts'

setBashWorkerFactory(startBashWorker)

async function openShell(config: Partial<WorkspaceConfig> = {}) {
  const disk = createChatDisk()
  setWorkspaceConfig({ ...getWorkspaceConfig(), ...config })
  // The command must run in the worker: a fall back to the main thread rejects and so fails the
  // test.
  const mainShell = () => Promise.reject(new Error('No command of this test runs on the main thread'))
  const options = { chatId: CHAT, sessionId: SESSION, layout: await disk.layout() }
  const shell = createRemoteBash(options, { mainCommands: [], mainShell })
  return { disk, run: (command: string) => shell.exec(command) }
}

test('soffice is limited to the chat’s folders, with a new profile for each run, and reports failures', async () => {
  const { disk, run } = await openShell()
  writeScriptedOffice(disk.at('programs'), '25.8.0')
  // The scripted folder comes first, so it hides a LibreOffice that is really installed on the
  // computer.
  vi.stubEnv('PATH', [disk.at('programs'), process.env['PATH']].join(path.delimiter))
  onTestFinished(() => void vi.unstubAllEnvs())
  disk.write(path.join(disk.work, 'a.txt'), 'x')
  const convert = 'soffice --convert-to pdf --outdir .'
  // The scripted program writes to `settings` how many lines of its profile contain `fuse`, so the
  // 9 shows that the run got a filled profile. It also prints a Java warning on stderr, which the
  // command has to remove.
  expect(await run(`${convert} a.txt && cat settings`)).toMatchObject({ exitCode: 0, stdout: 'convert a.txt\n9\n', stderr: '' })
  // The scripted program exits with 0 even when it can't load the file, so the 1 has to come from
  // the app.
  expect(await run(`${convert} missing.txt`)).toMatchObject({ exitCode: 1, stderr: 'Error: source file could not be loaded\n' })
  disk.write(disk.at('Documents/b.txt'), 'x')
  // The first line is the program's own message; the one that names Documents comes from the check
  // of the rules after the failed run.
  expect((await run(`${convert} ~/Documents/b.txt`)).stderr).toMatch(/^Error: source file could not be loaded\n.*Documents/)
  expect(await run(`TMPDIR=${disk.at('.config/Tesselwick')} ${convert} a.txt`)).toMatchObject({
    exitCode: 1,
    stderr: expect.stringMatching(/^soffice: .*Tesselwick's own data/),
  })
  // The profiles are created in this folder, so it is empty only if each run removed its own.
  expect(readdirSync(path.join(disk.root, 'tmp'))).toEqual([])
})

test('if the computer’s LibreOffice is too old, the app’s own is installed while the command waits', async () => {
  const { disk, run } = await openShell()
  writeScriptedOffice(disk.at('programs'), '7.3.7')
  vi.stubEnv('PATH', [disk.at('programs'), process.env['PATH']].join(path.delimiter))
  onTestFinished(() => void vi.unstubAllEnvs())
  const { asked, release } = await servedRelease(path.join(disk.root, 'archive'), OFFICE_VERSION)
  const takeBack = fetchProgram.from((_, progress) => installOffice(progress, { release })).give()
  onTestFinished(takeBack)
  disk.write(path.join(disk.work, 'a.txt'), 'x')
  let shown = ''
  // The sink receives the progress of the install while the command waits, apart from the stdout
  // of the command.
  const convert = () => withinCall({ outputSink: (text) => void (shown += text) }, () => run('soffice --convert-to pdf --outdir . a.txt'))
  expect(await convert()).toMatchObject({ exitCode: 0, stdout: 'convert a.txt\n', stderr: '' })
  expect(shown).toMatch(/^Downloading LibreOffice .*\nUnpacking…\nInstalled LibreOffice /s)
  expect(await convert()).toMatchObject({ exitCode: 0 })
  // The second conversion finds the installed copy, so the archive was asked only once.
  expect(asked).toHaveLength(1)
})

const hasOffice = existsSync('/usr/lib/libreoffice/program/soffice')

test.runIf(hasOffice)(
  'the computer’s LibreOffice makes a PDF of a document',
  async () => {
    // Instances find each other through a pipe in the system's own folder.
    const { disk, run } = await openShell({ tempFolders: ['/tmp'] })
    disk.write(path.join(disk.work, 'one.txt'), 'Hello')
    // Without `--outdir` the PDF lands in the working folder.
    expect(await run('soffice --convert-to pdf one.txt')).toMatchObject({ exitCode: 0, stderr: '' })
    expect(readFileSync(path.join(disk.work, 'one.pdf'), 'latin1')).toMatch(/^%PDF-/)
  },
  120_000,
)
