import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../workspace-config.ts'

let shared: { folder: string; isReady: Promise<unknown> } | undefined

/**
 * Creates a folder for files that are read or written outside every sandbox. It is in the app's own data, because agents can reach the
 * temporary folders. There, one of their programs could read a file, replace it, or put a link in its place through which the app would
 * overwrite any of the person's files. The caller removes the folder. Leftovers of an earlier run are deleted when the first one is
 * created.
 */
export const handOverFolder = async (): Promise<string> => mkdtemp(path.join(await handOverFolders(), 'for-'))

/** Returns the parent of these folders, for another process that creates one itself. */
export async function handOverFolders(): Promise<string> {
  // No agent works until a workspace is open.
  if (!hasWorkspaceConfig()) return os.tmpdir()
  const folder = path.join(getWorkspaceConfig().workspaceMachineDir, 'handed-over')
  // If leftovers can't be removed, they do no harm.
  if (shared?.folder !== folder) shared = { folder, isReady: rm(folder, { force: true, recursive: true }).catch(() => {}) }
  await shared.isReady
  await mkdir(folder, { recursive: true, mode: 0o700 })
  return folder
}
