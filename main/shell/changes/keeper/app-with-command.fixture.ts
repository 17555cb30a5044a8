/*
 * Sets up the app's configuration in a new temporary folder and runs the script from the first
 * argument with bash, as a watched call. It lasts as long as that script.
 */
import { mkdirSync, mkdtempSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { withinCall } from '../../../base/turns/call-context.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../../base/workspace-config.ts'
import { execShim } from '../../launch/run-native.ts'
import { appNativeReach } from '../../sandbox/wrap.ts'
import { reportsChanges } from '../reports.ts'

// An app in which an agent runs one script.

const root = mkdtempSync(path.join(os.tmpdir(), 'killed-'))
const [machineDir, userDataDir, work] = ['data/machine', 'data', 'work'].map((name) => path.join(root, name))
setWorkspaceConfig({
  rootDir: path.join(root, 'workspace'),
  workFoldersDir: path.join(root, 'chats'),
  userDataDir,
  runtimeDir: path.join(userDataDir, 'runtime'),
  workspaceMachineDir: machineDir,
  nativeSandbox: true,
} as Partial<WorkspaceConfig> as WorkspaceConfig)
mkdirSync(work)
/**
 * The journal's name is fixed because a test reads its file by that name.
 */
const changes = { journal: 'ses_1-a', call: 'prt_1', isReported: await reportsChanges() }
// Printed before the script starts, so whoever started the app knows the folders while it still
// runs and can kill it midway.
console.log(JSON.stringify({ machineDir, root, work }))
await withinCall({ changes, nativeReach: appNativeReach([work])! }, () =>
  execShim('/bin/bash', ['-c', process.argv[2]], { cwd: work, env: {}, stdin: 'ignore' }),
)
