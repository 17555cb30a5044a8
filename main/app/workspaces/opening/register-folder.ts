import path from 'node:path'
import { readWorkspaceIdentity, holdsWorkspace } from '../identity.ts'
import { folderConcernHere, type FolderConcern } from '../folder-checks/folder-concern.ts'
import { isSamePlace } from '../folder-checks/path-key.ts'
import { workspaceMachineDirOf } from '../machine-folder.ts'
import { changeRegistry, readRegistry, withEntry, withRegistryLock } from '../registry/registry.ts'
import { entryForFolder } from './choice.ts'
import type { WorkspaceUpgrades } from './upgrades.ts'

type Registering = {
  dir: string
  userDataDir: string
  /** Whether the person says that they moved a known workspace there. Otherwise it is a copy. */
  isMoved?: boolean
  rewriteStoredPaths?: WorkspaceUpgrades['rewriteStoredPaths']
}

/** Registers a picked folder that holds a workspace, and returns its local id. The caller opens it. */
export const registerWorkspaceFolder = (given: Registering): string | undefined =>
  holdsWorkspace(path.resolve(given.dir)) ? registerFolder(given) : undefined

/** Like `registerWorkspaceFolder`, also for a folder in which the next launch creates a workspace. */
export function registerFolder({ dir, isMoved, userDataDir, rewriteStoredPaths }: Registering): string {
  const folder = path.resolve(dir)
  return withRegistryLock(userDataDir, () => {
    const registry = readRegistry(userDataDir)
    const entry = entryForFolder(registry, folder, isMoved)
    const from = registry.workspaces.find(({ id }) => id === entry.id)?.path
    changeRegistry(userDataDir, (current) => withEntry(current, entry))
    if (from !== undefined && !isSamePlace(from, folder)) {
      rewriteStoredPaths?.({ machineDir: workspaceMachineDirOf(userDataDir, entry.id), moves: [{ from, to: folder }], rootDir: folder })
    }
    return entry.id
  })
}

/** Returns what speaks against keeping a workspace in a folder. The workspace itself is no obstacle. */
export function workspacePlaceConcern(given: { dir: string; id: string; userDataDir: string }): FolderConcern | undefined {
  const { dir, id, userDataDir } = given
  const { id: workspaceId } = readWorkspaceIdentity(dir)
  const others = readRegistry(userDataDir).workspaces.filter(
    (entry) => entry.id !== id && !isSamePlace(entry.path, dir) && !(workspaceId !== undefined && entry.workspaceId === workspaceId),
  )
  return folderConcernHere({ folder: dir, otherWorkspaces: others.map((entry) => entry.path), userDataDir })
}
