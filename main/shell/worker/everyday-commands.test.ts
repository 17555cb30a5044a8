/*
 * Runs a list of shell command lines in both the app's shell and the computer's bash, and expects
 * the same output, exit code and files from each. `fill` lays out the same sample files for both
 * sides, and `told` turns a run and the folder it leaves behind into one text that can be
 * compared. The second test turns the native sandbox off and checks that some options are refused
 * while plainer uses of the same commands still work.
 */
import { execFile } from 'node:child_process'
import { lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { CHAT, createChatDisk, SESSION } from '../file-system/chat-disk.fixture.ts'
import { createChatShell } from './chat-shell.ts'
import { createRemoteBash, setBashWorkerFactory } from './remote-bash.ts'
import { startBashWorker } from './start-worker.ts'

setBashWorkerFactory(startBashWorker)

/** Each line is a case, together with the following lines that begin with a tab. Those that mention git only run in the interpreter. */
const CASES = readFileSync(path.join(import.meta.dirname, 'everyday-commands.txt'), 'utf8')
  .trimEnd()
  .split(/\n(?!\t)/)
  .map((text) => text.replaceAll('\n\t', '\n'))
/**
 * In bash `: git;` does nothing, so the prefix leaves the result of the case as it is.
 */
const BESIDE_APP_COMMANDS = CASES.filter((text) => text.startsWith(': git;'))
const FOR_BASH = CASES.filter((text) => !BESIDE_APP_COMMANDS.includes(text))

test('everyday commands do the same as in the computer’s own bash', async () => {
  const disk = createChatDisk()
  const layout = await disk.layout()
  const mainShell = () => Promise.reject(new Error('No command of this test runs on the main thread'))
  const shell = createRemoteBash({ chatId: CHAT, sessionId: SESSION, layout }, { mainCommands: [], mainShell })

  /** Runs the cases in the app's shell and in bash, each in its own folder. */
  async function both(name: string, command: string, cases: string[]) {
    const [ours, theirs] = ['ours', 'theirs'].map((side) => path.join(disk.work, side, name))
    for (const folder of [ours, theirs]) cases.forEach((_text, index) => fill(path.join(folder, `case-${index}`)))
    // Several cases share one command that enters each folder itself; a single case starts inside
    // `case-0`.
    const cwd = (folder: string) => (cases.length > 1 ? folder : path.join(folder, 'case-0'))
    const own = await shell.exec(command, { cwd: cwd(ours) })
    const bash = await inBash(command, cwd(theirs), path.join(disk.root, 'tmp'))
    return [told(command, own, ours), told(command, bash, theirs)]
  }

  // Closes the quotes, adds an escaped quote and opens them again: `it's` becomes `'it'\''s'`.
  const quoted = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`
  // The subshell and the inner bash keep a `cd`, an `exit` or a syntax error within its case. The
  // echoed status puts every case's exit code into the output, where otherwise only the last would
  // show.
  const together = FOR_BASH.map((text, index) => `(cd case-${index}; bash -c ${quoted(text)}; echo "exit $?")`).join('\n')
  const [ours, theirs] = await both('bash', together, FOR_BASH)
  expect(ours).toEqual(theirs)
  // These run at the same time, so the index gives each its own folder, such as `ours/0` and
  // `theirs/0`.
  const answers = await Promise.all(BESIDE_APP_COMMANDS.map((text, index) => both(String(index), text, [text])))
  expect(answers.map(([own]) => own)).toEqual(answers.map(([, bash]) => bash))
}, 240_000)

test('if programs cannot be sandboxed, the shell’s own commands refuse what they would answer wrongly', async () => {
  const disk = createChatDisk()
  const layout = await disk.layout()
  fill(disk.work)
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { nativeSandbox: false }))
  const shell = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout })
  for (const command of ["jq -r '.[] | [.name] | @csv' people.json", 'stat -c %a a.txt', 'od -tx1 a.txt', 'sed -i.bak s/a/b/ a.txt'])
    expect([command, await shell.exec(command)]).toMatchObject([
      command,
      { exitCode: 2, stdout: '', stderr: expect.stringContaining("can't do") },
    ])
  // The same jq and sed are used here without the refused options, so they have to answer.
  expect((await shell.exec("jq -r '.[].name' people.json | tail -1; ls -d */; sed -n 1p a.txt")).stdout).toBe(
    'Bob\ndated/\nsrc/\napple 12\n',
  )
})

/**
 * Without stderr, the wording of errors counts only where a case redirects it to stdout.
 */
type Answer = { exitCode: number; stdout: string }

/**
 * A failing command reaches the callback as an error whose `code` is the exit status, so it
 * resolves like any other answer.
 */
function inBash(command: string, cwd: string, temp: string): Promise<Answer> {
  const { HOME, LANG, PATH } = process.env
  return new Promise((resolve) => {
    const env = { HOME, LANG, PATH, TMPDIR: temp }
    // Ending stdin lets a command that reads it see the end of input instead of waiting forever.
    execFile('bash', ['-c', command], { cwd, env }, (error, stdout) => resolve({ exitCode: Number(error?.code ?? 0), stdout })).stdin?.end()
  })
}

/**
 * The two sides run in different folders, so their paths become `.` before the texts are compared.
 */
const told = (command: string, { exitCode, stdout }: Answer, folder: string) =>
  [command, stdout, `exit ${exitCode}`, ...filesIn(folder)].join('\n').replaceAll(folder, '.')

function filesIn(folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .toSorted()
    .map((name) => {
      const file = path.join(folder, name)
      const stats = lstatSync(file)
      const mode = (stats.mode & 0o777).toString(8)
      // A link is told by its target, without a mode. Further down, latin1 gives one character per
      // byte, so binary files compare exactly.
      if (stats.isSymbolicLink()) return `${name} -> ${readlinkSync(file)}`
      // An archive contains the times of its files.
      return stats.isDirectory() || /\.t[gx]z$/.test(name) ? `${name} ${mode}` : `${name} ${mode} ${readFileSync(file, 'latin1')}`
    })
}

const FILES: Record<string, string> = {
  'a.txt': 'apple 12\nbanana 3\ncherry 7\napple 5\n',
  'b.txt': 'apple 12\nbanana 4\ndate 9\n',
  'spaced.txt': '  the cat \tsat  \n\tcatalog   end\n',
  blank: 'one\n\n\n\ntwo\nthree\n',
  nums: '10\n9\n100\n9\n1\n-3\n',
  versions: 'v1.10\nv1.9\nv1.2.1\n',
  'data.csv': 'id,count,city\n1,30,Rome\n2,5,Oslo\n3,12,Rome\n',
  'people.json': '[{"name": "Ann \\"A\\"", "age": 34, "ok": true}, {"name": "Bob", "age": 27, "ok": false}]\n',
  'src/main.py': 'import util\n\n# TODO more\ndef main():\n    print(util.x)\n',
  'src/lib/util.js': 'exports.main = () => {}\n',
  'dated/old': 'old\n',
  'dated/new': 'new\n',
}

function fill(folder: string) {
  for (const [name, text] of Object.entries(FILES)) {
    const file = path.join(folder, name)
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, text)
  }
  // This throws if the link exists, so a folder can be filled only once.
  symlinkSync('a.txt', path.join(folder, 'link'))
  // Fixed times give both sides the same dates and a certain order by age.
  utimesSync(path.join(folder, 'dated/old'), 1_577_934_245, 1_577_934_245)
  utimesSync(path.join(folder, 'dated/new'), 1_700_000_000, 1_700_000_000)
}
