import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../base/workspace-config.ts'

let shared: { folder: string; isReady: Promise<unknown> } | undefined

/**
 * Makes a folder for files that a program reads outside every sandbox. It lies in the app's own data, where no
 * program of the agent can put another file in their place, as one could in the temporary folders that it shares.
 * The caller removes it; what an earlier run of the app left there goes with the first one made.
 */
export async function closedFolder(): Promise<string> {
  if (!hasWorkspaceConfig()) return mkdtemp(path.join(os.tmpdir(), 'handed-over-'))
  const folder = path.join(getWorkspaceConfig().workspaceMachineDir, 'handed-over')
  // What can't be removed is in nobody's way.
  if (shared?.folder !== folder) shared = { folder, isReady: rm(folder, { force: true, recursive: true }).catch(() => {}) }
  await shared.isReady
  await mkdir(folder, { recursive: true, mode: 0o700 })
  return mkdtemp(path.join(folder, 'for-'))
}
