import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../workspace-config.ts'

let shared: { folder: string; isReady: Promise<unknown> } | undefined

/**
 * Makes a folder for files that are read or written outside every sandbox. It lies in the app's own data: in the temporary folders, which
 * agents share, one of their programs could read what lies there, put another file in its place, or a link by which the app would write over
 * any file of the person's. The caller removes it; what an earlier run of the app left there goes with the first one made.
 */
export const closedFolder = async (): Promise<string> => mkdtemp(path.join(await closedFolders(), 'for-'))

/** Where these folders lie, for another process that makes one itself. */
export async function closedFolders(): Promise<string> {
  // Until a workspace is open no agent is at work.
  if (!hasWorkspaceConfig()) return os.tmpdir()
  const folder = path.join(getWorkspaceConfig().workspaceMachineDir, 'handed-over')
  // What can't be removed is in nobody's way.
  if (shared?.folder !== folder) shared = { folder, isReady: rm(folder, { force: true, recursive: true }).catch(() => {}) }
  await shared.isReady
  await mkdir(folder, { recursive: true, mode: 0o700 })
  return folder
}
