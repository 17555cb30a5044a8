/*
 * Times commands sent through the worker's shell against a floor, which is usually the same work
 * with less around it. The top of the module points the configuration at a temporary folder,
 * registers the worker and builds one shell that the measurements share. They then run one after
 * another, since later ones use files that earlier steps made or removed. A command that fails
 * through `run` or `byHand` throws, which ends the whole run, and the temporary folder is removed
 * either way.
 */
import { spawnSync } from 'node:child_process'
import { closeSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { measure } from '../../../tests/bench/measure.ts'
import { nativeReachFor } from '../sandbox/native-reach.ts'
import { rulesFor } from '../../permissions/rules/folder-rules.ts'
import { permissionSettingsOf } from '../../permissions/settings.ts'
import { chatTools } from '../environment/tool-folders.ts'
import { withinCall } from '../../base/turns/call-context.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { settingStartersAside } from '../commands/git/made-repositories.ts'
import { RG_DISK_PATH } from '../commands/rg/rg-disk-path.ts'
import { buildWorkspaceFsLayout } from '../paths/layout.ts'
import { wrapNativeCommand } from '../sandbox/wrap.ts'
import { reportsChanges } from '../changes/reports.ts'
import { createRemoteBash, setBashWorkerFactory } from './remote-bash.ts'
import { startBashWorker } from './start-worker.ts'

const root = mkdtempSync(path.join(tmpdir(), 'shell-bench-'))
const at = (name: string) => path.join(root, name)
setWorkspaceConfig({
  rootDir: at('workspace'),
  chatsDir: at('workspace/.tesselwick/chats'),
  userDataDir: at('data'),
  runtimeDir: at('data/runtime'),
  workspaceMachineDir: at('data/machine'),
  workFoldersDir: at('work'),
  systemSkillsDir: at('skills'),
  nativeSandbox: true,
} as Partial<WorkspaceConfig> as WorkspaceConfig)
// Has to come before the first `exec`, which throws without a factory. The thread starts with that
// first command, and later ones reuse it.
setBashWorkerFactory(startBashWorker)

const SEARCHED_FILES = 50_000
const chatId = 'chat' as ChatId
// `byHand` and `byHandNow` use this folder as their working directory, and a spawn fails if it
// doesn't exist.
mkdirSync(at('work/chat'), { recursive: true })
const rules = rulesFor({ settings: permissionSettingsOf({}), home: homedir() })
const layout = buildWorkspaceFsLayout({ chatHostRoot: at('work/chat'), folders: {}, rules, tools: chatTools(chatId) })
const shell = createRemoteBash(
  { chatId, sessionId: 'ses_1' as SessionId, layout },
  { mainCommands: [], mainShell: () => Promise.reject(new Error()) },
)
/**
 * `exec` resolves even when the command fails, so without this check a quick failure would count
 * as a fast run.
 */
const run = async (command: string) => {
  const { exitCode, stderr } = await shell.exec(command)
  if (exitCode !== 0) throw new Error(stderr)
}

/** What it costs that the system reports each change before it happens. The floor are the same programs without that. */
async function measureNoting() {
  // Returning here also skips `measureLinks`, which is called at the end of this function.
  if (!(await reportsChanges())) return
  const work = at('work/chat')
  const byHandNow = (script: string) => {
    const { status, stderr } = spawnSync('/bin/bash', ['-ec', script], { cwd: work })
    if (status !== 0) throw new Error(String(stderr))
  }
  const row = async (name: string, command: string, { before = 'true', count = 1, runs = 3 } = {}) => {
    const side = (isReported: boolean) => async () => {
      byHandNow(before)
      // The clock starts after the preparation, so unpacking or checking out beforehand isn't part
      // of the returned time.
      const began = performance.now()
      const inCall = () => Promise.all(Array.from({ length: count }, () => run(command)))
      // The remote shell reads `changes` from the current call when `exec` starts, so the commands
      // must start in here. Both sides have a journal and differ only in `isReported`.
      await withinCall({ changes: { journal: 'ses_1-bench', call: 'prt_1', isReported } }, inCall)
      return performance.now() - began
    }
    await measure({ name: `${name}, with its changes noted`, ours: side(true), floor: side(false), runs })
  }
  await row('a program that does nothing', '/bin/true', { runs: 9 })
  await row('eight programs at once', '/bin/true', { count: 8 })
  // `a` and `b` are gone at the end and `mkdir -p` accepts an existing `c`, so this can be
  // repeated without preparation.
  await row('five small changes', `/bin/sh -c 'echo 1 > a; echo 2 >> a; mv a b; rm b; mkdir -p c'`, { runs: 9 })
  // 200 folders with 100 files each make the 20,000 files. Only the archive is kept, and the next
  // two rows unpack it.
  byHandNow(`mkdir files; for folder in $(seq 200); do mkdir files/$folder; for file in $(seq 100); do echo $file > files/$folder/$file; done; done
    tar cf files.tar files; rm -r files`)
  await row('unpacking 20,000 files', '/bin/tar xf files.tar', { before: 'rm -rf files' })
  await row('removing 20,000 files', '/bin/rm -r files', { before: 'rm -rf files; tar xf files.tar' })
  // The doubled backslashes leave `\n` and `\t` for `printf`, because make needs a real tab before
  // the recipe. Each of the 3,000 files differs between the branches, so a checkout rewrites them
  // all.
  byHandNow(`mkdir made; cd made; printf 'clean:\\n\\trm -f *.o\\n' > Makefile
    git init -q -b main; git config user.email a@b; git config user.name a; for file in $(seq 3000); do echo $file > $file; done
    git add .; git commit -qm 1; git checkout -qb other; for file in $(seq 3000); do echo other $file > $file; done; git commit -qam 2`)
  await row('a checkout of 3,000 files', `/bin/sh -c 'cd made; git -c safe.directory="*" checkout -q other'`, {
    before: 'cd made; git checkout -q main',
  })
  await row('`make clean` of 300 files', 'make -s -C made clean', { before: 'cd made; for file in $(seq 300); do echo > $file.o; done' })
  byHandNow('rm -rf files files.tar made')
  await measureLinks()
}

/** What it costs that the app looks where links of agents lead. The floor is the same command without anybody who looks at repositories. */
async function measureLinks() {
  const watched = settingStartersAside(shell, { chatId, sessionId: 'ses_1' as SessionId, layout }, () => false)
  // The links are named 1 to 5000, and their targets needn't exist. Removing the old folder is
  // timed too, but on both sides.
  const make = `/bin/sh -c 'rm -rf links; mkdir links; seq -f ../files/%g 5000 | xargs ln -st links'`
  const side = (by: typeof watched) => () =>
    withinCall({ changes: { journal: 'ses_1-links', call: 'prt_1', isReported: true } }, async () => {
      const { exitCode, stderr } = await by.exec(make)
      if (exitCode !== 0) throw new Error(stderr)
    })
  await measure({ name: 'making 5,000 links, with repositories watched', ours: side(watched), floor: side(shell), runs: 5 })
}

/** Starts the same program in the same sandbox by hand. */
function byHand(program: string, args: string[]) {
  const wrapped = wrapNativeCommand(program, args, nativeReachFor(layout.rules, layout))
  const descriptors = wrapped.kind === 'sandboxed' ? wrapped.descriptors : []
  // A descriptor's place in `stdio` is its number in the program: the first one passed on becomes
  // 4, and 3 stays unused.
  const { status, stderr } = spawnSync(wrapped.file, wrapped.args, {
    cwd: at('work/chat'),
    stdio: ['ignore', 'pipe', 'pipe', 'ignore', ...descriptors],
  })
  // The program has its own copies. Ours are closed before the status check, so that they don't
  // pile up over the runs or stay open after a failure.
  descriptors.forEach((descriptor) => closeSync(descriptor))
  if (status !== 0) throw new Error(String(stderr))
}

try {
  await measure({
    name: "a command of the shell's own, against bash",
    ours: () => run('echo hi'),
    // This floor runs without the sandbox, unlike those that use `byHand`.
    floor: () => void spawnSync('bash', ['-c', 'echo hi']),
  })
  await measure({ name: 'a program that does nothing', ours: () => run('/bin/true'), floor: () => byHand('/bin/true', []) })
  await measure({
    name: 'a program that works for 200 ms',
    ours: () => run('/bin/sleep 0.2'),
    floor: () => byHand('/bin/sleep', ['0.2']),
    atMost: 1.3,
  })
  await measure({
    name: 'a gigabyte through two programs',
    ours: () => run('head -c 1000000000 /dev/zero | /usr/bin/wc -c'),
    floor: () => byHand('/bin/sh', ['-c', 'head -c 1000000000 /dev/zero | wc -c']),
    runs: 3,
  })
  await measureNoting()
  // Ten words on each line and thirty lines in each file, like in notes and source code.
  for (let each = 0; each < SEARCHED_FILES; each++) {
    const folder = at(`work/chat/notes/${each % 500}`)
    // The first 500 passes each create their folder, and later ones reuse it: file 12345 goes to
    // folder 345, which then exists.
    if (each < 500) mkdirSync(folder, { recursive: true })
    writeFileSync(`${folder}/${each}.txt`, `${'some words that a person might have written here\n'.repeat(30)}${each}\n`)
  }
  await measure({
    name: 'rg over 50,000 files',
    // Matches the last line of files 49990 to 49999, so ten files. Something has to match, because
    // rg exits with 1 otherwise and `run` would throw.
    ours: () => run('rg -c "^4999.$" notes'),
    floor: () => byHand(RG_DISK_PATH ?? 'rg', ['--no-config', '-c', '^4999.$', 'notes']),
    atMost: 1.3,
  })
} finally {
  rmSync(root, { recursive: true, force: true })
}
// Reached only if nothing above threw. It ends the process even if something still keeps it alive.
process.exit()
