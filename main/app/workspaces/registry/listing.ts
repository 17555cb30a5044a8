import { readdirSync } from 'node:fs'
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { isSamePlace, isWithin, pathKey } from '../folder-checks/path-key.ts'
import { hasWorkspaceIdentity, readWorkspaceIdentity, type WorkspaceIdentity } from '../identity.ts'
import { workspaceMachineDirOf } from '../machine-folder.ts'
import { isFolder, type ResolvedWorkspace } from '../opening/choice.ts'
import { openElsewhereBy } from '../opening/open-mark.ts'
import { DEFAULT_WORKSPACE_ID, freeId, madeWorkspacesDir, readRegistry, updateRegistry } from './registry.ts'

export type WorkspaceListing = {
  /** The local id; for a stray its folder's name. */
  id: string
  identity: WorkspaceIdentity
  isDefault: boolean
  isReachable: boolean
  /** A stray lies in the app's folder of workspaces, but no entry names it. */
  isRegistered: boolean
  /** This process runs it. */
  isResolved: boolean
  lastOpenedAt: number | null
  /** The id of another process that has it open. */
  openElsewhereBy: number | null
  path: string
}

type Listed = { resolved?: Pick<ResolvedWorkspace, 'id'>; userDataDir: string }

/** Every workspace of this computer: the registered ones in their order, then strays. */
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
  const strays = foldersIn(madeWorkspacesDir(userDataDir))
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

/** Puts a stray back into the registry. No other folder gets in this way: a window names it, and what is listed can be deleted. */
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

/** Takes a folder out of the registry and touches nothing else. */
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

/** Why a workspace cannot be deleted now, for the person; null when it can. */
export function whyNotDeletable(listing: WorkspaceListing, userDataDir: string): string | null {
  if (listing.isDefault) return 'The default workspace cannot be deleted'
  if (isWithin(userDataDir, listing.path)) return 'This folder holds the app’s own data'
  if (listing.isResolved) return 'Switch to another workspace before deleting this one'
  if (listing.openElsewhereBy !== null) return `Open in another process (pid ${listing.openElsewhereBy})`
  return null
}

/** The folders directly in one; a link to a folder is none. */
function foldersIn(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true })
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => path.join(folder, name))
  } catch {
    // There is none before the first workspace is made.
    return []
  }
}
