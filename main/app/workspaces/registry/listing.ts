import { readdirSync } from 'node:fs'
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { isSamePlace, isWithin, pathKey } from '../folder-checks/path-key.ts'
import { hasWorkspaceIdentity, readWorkspaceIdentity, type WorkspaceIdentity } from '../identity.ts'
import { workspaceMachineDirOf } from '../machine-folder.ts'
import { isFolder, type ResolvedWorkspace } from '../opening/choice.ts'
import { openElsewhereBy } from '../opening/open-mark.ts'
import { DEFAULT_WORKSPACE_ID, freeId, createdWorkspacesDir, readRegistry, updateRegistry } from './registry.ts'

export type WorkspaceListing = {
  /** The local id. For an unregistered workspace, the name of its folder. */
  id: string
  identity: WorkspaceIdentity
  isDefault: boolean
  isReachable: boolean
  /** False for a workspace in the app's own folder that has no registry entry. */
  isRegistered: boolean
  /** Whether this process has it open. */
  isResolved: boolean
  lastOpenedAt: number | null
  /** The id of another process that has the workspace open. */
  openElsewhereBy: number | null
  path: string
}

type Listed = { resolved?: Pick<ResolvedWorkspace, 'id'>; userDataDir: string }

/** Returns every workspace on this computer: first the registered ones in order, then the others. */
export function listWorkspaces({ resolved, userDataDir }: Listed): WorkspaceListing[] {
  const { workspaces } = readRegistry(userDataDir)
  const registered = workspaces.map(({ id, path: folder, lastOpenedAt = null }) => {
    const isResolved = id === resolved?.id
    return {
      id,
      identity: readWorkspaceIdentity(folder),
      isDefault: id === DEFAULT_WORKSPACE_ID,
      isReachable: isFolder(folder),
      isRegistered: true,
      isResolved,
      lastOpenedAt,
      openElsewhereBy: isResolved ? null : openElsewhereBy(workspaceMachineDirOf(userDataDir, id)),
      path: folder,
    }
  })
  const known = new Set(workspaces.map((entry) => pathKey(entry.path)))
  const strays = foldersIn(createdWorkspacesDir(userDataDir))
    .filter((folder) => !known.has(pathKey(folder)) && hasWorkspaceIdentity(folder))
    .map((folder) => ({
      id: path.basename(folder),
      identity: readWorkspaceIdentity(folder),
      isDefault: false,
      isReachable: true,
      isRegistered: false,
      isResolved: false,
      lastOpenedAt: null,
      openElsewhereBy: openElsewhereBy(workspaceLayout(folder).dataDir),
      path: folder,
    }))
  return [...registered, ...strays]
}

/**
 * Registers an unregistered workspace again. Only folders inside the app's own folder are accepted, because windows can name any folder and
 * a listed one can be deleted.
 */
export function registerStray({ dir, resolved, userDataDir }: Listed & { dir: string }): boolean {
  const stray = listWorkspaces({ resolved, userDataDir }).find((listing) => !listing.isRegistered && isSamePlace(listing.path, dir))
  if (!stray) return false
  updateRegistry({
    userDataDir,
    change(registry) {
      const id = freeId(stray.id, (candidate) => registry.workspaces.some((entry) => entry.id === candidate))
      return { ...registry, workspaces: [...registry.workspaces, { id, path: stray.path }] }
    },
  })
  return true
}

/** Removes a folder from the registry. Its files stay. */
export function unregisterWorkspace({ dir, userDataDir }: { dir: string; userDataDir: string }): void {
  updateRegistry({
    userDataDir,
    change(registry) {
      const removed = registry.workspaces.filter((entry) => isSamePlace(entry.path, dir))
      const workspaces = registry.workspaces.filter((entry) => !removed.includes(entry))
      const wasActive = removed.some(({ id }) => id === registry.active)
      return { ...registry, workspaces, ...(wasActive && { active: DEFAULT_WORKSPACE_ID }) }
    },
  })
}

/** Returns why a workspace can't be deleted now, in words for the person, or null if it can. */
export function whyNotDeletable(listing: WorkspaceListing, userDataDir: string): string | null {
  if (listing.isDefault) return 'The default workspace cannot be deleted'
  if (isWithin(userDataDir, listing.path)) return 'This folder holds the app’s own data'
  if (listing.isResolved) return 'Switch to another workspace before deleting this one'
  if (listing.openElsewhereBy !== null) return `Open in another process (pid ${listing.openElsewhereBy})`
  return null
}

/** Returns the folders directly inside a folder, without links. */
function foldersIn(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true })
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => path.join(folder, name))
  } catch {
    return []
  }
}
