import { randomUUID } from 'node:crypto'
import { mkdir, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../base/workspace-config.ts'

let emptied: string | undefined

/**
 * Makes a folder for files that a program reads outside every sandbox. It lies in the app's own data, where no
 * program of the agent can put another file in their place, as one could in the temporary folders that it shares.
 * The caller removes it; what an earlier run of the app left there goes with the first one made.
 */
export async function closedFolder(): Promise<string> {
  const all = path.join(hasWorkspaceConfig() ? getWorkspaceConfig().workspaceMachineDir : os.tmpdir(), 'handed-over')
  if (emptied !== all && hasWorkspaceConfig()) {
    emptied = all
    await rm(all, { force: true, recursive: true })
  }
  const folder = path.join(all, randomUUID())
  await mkdir(folder, { recursive: true, mode: 0o700 })
  return folder
}
