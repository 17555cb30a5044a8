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
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { RG_DISK_PATH } from '../commands/rg/rg-disk-path.ts'
import { buildWorkspaceFsLayout } from '../paths/layout.ts'
import { wrapNativeCommand } from '../sandbox/wrap.ts'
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
setBashWorkerFactory(startBashWorker)

const SEARCHED_FILES = 50_000
const chatId = 'chat' as ChatId
mkdirSync(at('work/chat'), { recursive: true })
const rules = rulesFor({ settings: permissionSettingsOf({}), home: homedir() })
const layout = buildWorkspaceFsLayout({ chatHostRoot: at('work/chat'), folders: {}, rules, tools: chatTools(chatId) })
const shell = createRemoteBash(
  { chatId, sessionId: 'ses_1' as SessionId, layout },
  { mainCommands: [], mainShell: () => Promise.reject(new Error()) },
)
const run = async (command: string) => {
  const { exitCode, stderr } = await shell.exec(command)
  if (exitCode !== 0) throw new Error(stderr)
}

/** Starts the same program in the same sandbox by hand. */
function byHand(program: string, args: string[]) {
  const wrapped = wrapNativeCommand(program, args, nativeReachFor(layout.rules, layout))
  const descriptors = wrapped.kind === 'sandboxed' ? wrapped.descriptors : []
  const { status, stderr } = spawnSync(wrapped.file, wrapped.args, {
    cwd: at('work/chat'),
    stdio: ['ignore', 'pipe', 'pipe', 'ignore', ...descriptors],
  })
  descriptors.forEach((descriptor) => closeSync(descriptor))
  if (status !== 0) throw new Error(String(stderr))
}

try {
  await measure({
    name: "a command of the shell's own, against bash",
    ours: () => run('echo hi'),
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
  // Ten words on each line and thirty lines in each file, like in notes and source code.
  for (let each = 0; each < SEARCHED_FILES; each++) {
    const folder = at(`work/chat/notes/${each % 500}`)
    if (each < 500) mkdirSync(folder, { recursive: true })
    writeFileSync(`${folder}/${each}.txt`, `${'some words that a person might have written here\n'.repeat(30)}${each}\n`)
  }
  await measure({
    name: 'rg over 50,000 files',
    ours: () => run('rg -c "^4999.$" notes'),
    floor: () => byHand(RG_DISK_PATH ?? 'rg', ['--no-config', '-c', '^4999.$', 'notes']),
    atMost: 1.3,
  })
} finally {
  rmSync(root, { recursive: true, force: true })
}
process.exit()
