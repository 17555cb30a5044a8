// A skill's script with its own packages, run like agents do, compared with starting the same script by hand.
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { measure } from '../../../../tests/bench/measure.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../../base/workspace-config.ts'
import { rulesFor } from '../../../permissions/rules/folder-rules.ts'
import { permissionSettingsOf } from '../../../permissions/settings.ts'
import { venvPython } from '../../../shell/environment/virtual-env.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { chatTools } from '../../../shell/environment/tool-folders.ts'
import { pythonEnvironmentOf } from '../../skills/environments/python-environment.ts'
import { buildWorkspaceFsLayout } from '../../../shell/paths/layout.ts'
import { createRemoteBash, setBashWorkerFactory } from '../../../shell/worker/remote-bash.ts'
import { startBashWorker } from '../../../shell/worker/start-worker.ts'

/**
 * Everything that the benchmark writes is under this one temporary folder, so a single removal at
 * the end is enough.
 */
const root = mkdtempSync(path.join(tmpdir(), 'skill-bench-'))
const at = (...names: string[]) => path.join(root, ...names)
const runtimeDir = at('data/runtime')
const { python } = runtimeLayout(runtimeDir)
const skill = at('workspace/Skills/report')
for (const folder of [at('work/chat'), skill, python]) mkdirSync(folder, { recursive: true })
// The cast hides that only some settings are given. Code that reads another one gets undefined
// here, so a new dependency on a setting has to be added to this list.
setWorkspaceConfig({
  rootDir: at('workspace'),
  chatsDir: at('workspace/.tesselwick/chats'),
  userDataDir: at('data'),
  runtimeDir,
  workspaceMachineDir: at('data/machine'),
  workFoldersDir: at('work'),
  systemSkillsDir: at('skills'),
  nativeSandbox: true,
  nodeExecEnv: {},
  uvBinPath: path.resolve(import.meta.dirname, '../uv.fixture.py'),
} as Partial<WorkspaceConfig> as WorkspaceConfig)
setBashWorkerFactory(startBashWorker)

const script = path.join(skill, 'run.py')
writeFileSync(path.join(skill, 'pyproject.toml'), '')
// The versions are what the script prints: `alpha==1` and `beta==2` lead to the `1 2` that `check`
// expects.
writeFileSync(path.join(skill, 'uv.lock'), 'alpha==1 --hash=sha256:0\nbeta==2 --hash=sha256:0\n')
// Both sides run this same file, so the load time of the standard modules counts in each of them.
writeFileSync(script, 'import alpha, beta, csv, decimal, json, sqlite3, urllib.request\nprint(alpha.release, beta.release)\n')

const rules = rulesFor({ settings: permissionSettingsOf({}), home: homedir() })
/**
 * There are no main commands, and asking for the main shell rejects, so the measured command has
 * to be handled without them.
 */
const shell = createRemoteBash(
  {
    chatId: 'chat' as ChatId,
    sessionId: 'ses_1' as SessionId,
    layout: buildWorkspaceFsLayout({ chatHostRoot: at('work/chat'), folders: {}, rules, tools: chatTools('chat') }),
  },
  { mainCommands: [], mainShell: () => Promise.reject(new Error()) },
)
/**
 * A run with wrong output throws, so that a fast failure can't pass for a good time. Both streams
 * are in the message because the cause is usually in stderr.
 */
const check = (told: { stdout: string; stderr: string }) => {
  if (told.stdout !== '1 2\n') throw new Error(told.stdout + told.stderr)
}

try {
  await measure({
    name: "a Python script with a skill's packages",
    // The first run installs the packages and doesn't count.
    ours: async () => check(await shell.exec(`python ${script}`)),
    // Starts the environment's interpreter directly, without the shell and its choice of a Python.
    // The difference to `ours` is therefore what the app adds.
    floor: async () => check(spawnSync(venvPython((await pythonEnvironmentOf(skill)) ?? ''), [script], { encoding: 'utf8' })),
    runs: 15,
    atMost: 2,
  })
} finally {
  rmSync(root, { recursive: true, force: true })
}
// Ends the process even if something such as the shell's worker is still open. After a failure
// this line isn't reached, and the thrown error ends the run instead.
process.exit()
