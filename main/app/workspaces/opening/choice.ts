import { mkdirSync, readdirSync, statSync } from 'node:fs'
import path from 'node:path'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { isOnSilentDisk } from '../../../base/disks/silent-disks.ts'
import { isSamePlace, isWithin } from '../folder-checks/path-key.ts'
import { readWorkspaceIdentity } from '../identity.ts'
import {
  DEFAULT_WORKSPACE_ID,
  defaultWorkspacePath,
  idForPath,
  readRegistry,
  updateRegistry,
  withEntry,
  type Registry,
  type RegistryEntry,
} from '../registry/registry.ts'

/** The workspace that this process runs, with its local id. */
export type ResolvedWorkspace = {
  id: string
  isDefault: boolean
  path: string
  /** Whether it was chosen with `TESSELWICK_WORKSPACE`. */
  pinned: boolean
}

type Chosen = { entry: RegistryEntry; pinned: boolean }

/**
 * Decides which workspace this launch opens, and records it in the registry. Never throws: if something isn't possible, it uses a safe
 * alternative and returns the problem for the log.
 */
export function resolveWorkspace({ now = Date.now(), pin, userDataDir }: { now?: number; pin?: string; userDataDir: string }): {
  problems: string[]
  workspace: ResolvedWorkspace
} {
  const problems: string[] = []
  let workspace: ResolvedWorkspace | undefined
  try {
    updateRegistry({
      userDataDir,
      change(current) {
        const { entry, pinned } = chooseWorkspace({ current, fallback: fallbackIn(current, userDataDir), pin, problems, userDataDir })
        workspace = resolvedFrom(entry, pinned)
        // If the folder can't be created, the launch reports that. It must not open another workspace instead.
        if (pinned && !makeFolder(entry.path)) return current
        const opened = withEntry(current, { ...entry, lastOpenedAt: now })
        return pinned ? opened : { ...opened, active: entry.id }
      },
    })
    return { problems, workspace: workspace! }
  } catch (error) {
    const why = messageOf(error)
    if (workspace) {
      // Keep the chosen workspace even if it couldn't be recorded, for example because the disk is full. In another workspace, the person's
      // chats would seem lost.
      problems.push(`Could not note that the workspace was opened (${why})`)
      return { problems, workspace }
    }
    problems.push(`Could not settle the workspace (${why}); opening the default workspace`)
    return { problems, workspace: resolvedFrom(fallbackIn(readRegistry(userDataDir), userDataDir), false) }
  }
}

/** Prefers the pinned workspace, then the active one, then the default. */
function chooseWorkspace(given: {
  current: Registry
  fallback: RegistryEntry
  pin?: string
  problems: string[]
  userDataDir: string
}): Chosen {
  const { current, fallback, pin, problems, userDataDir } = given
  const byId = (id: string) => current.workspaces.find((entry) => entry.id === id)
  if (pin && path.isAbsolute(pin)) return { entry: entryForFolder(current, path.resolve(pin)), pinned: true }
  if (pin) {
    const entry = byId(pin)
    if (entry && isFolder(entry.path)) return { entry, pinned: true }
    problems.push(`TESSELWICK_WORKSPACE names "${pin}", which is not a registered workspace with a folder; opening the default workspace`)
    return { entry: fallback, pinned: false }
  }
  const { active } = current
  if (!active || active === DEFAULT_WORKSPACE_ID) return { entry: fallback, pinned: false }
  const entry = byId(active)
  // Never replace a folder that the person chose, because in another workspace their chats would seem lost.
  if (entry && (isFolder(entry.path) || !isWithin(entry.path, userDataDir))) return { entry, pinned: false }
  problems.push(`The active workspace "${active}" has no folder any more; opening the default workspace`)
  return { entry: fallback, pinned: false }
}

/**
 * Returns the registry entry for a folder, or a new one. If the person says that they moved a known workspace there, its entry keeps its
 * local id and so its keys. Anything else is a copy and gets neither.
 */
export function entryForFolder(registry: Registry, folder: string, isMoved = false): RegistryEntry {
  const original = isMoved && possibleOriginal(registry, folder)
  if (original) {
    const { path: movedFrom, pendingMove, ...known } = original
    // A move that had begun goes on to where the workspace is now.
    const isBegun = pendingMove !== undefined && pendingMove.to === movedFrom
    return { ...known, path: folder, movedFrom, ...(isBegun && { pendingMove: { ...pendingMove, to: folder } }) }
  }
  const own = registry.workspaces.find((entry) => isSamePlace(entry.path, folder))
  // A copy has taken the place of the workspace that was there.
  if (own) return holdsAnother(registry, own) ? { ...own, workspaceId: undefined, isFromElsewhere: true } : own
  return { id: idForPath(registry, folder), path: folder, ...(holdsAnything(folder) && { isFromElsewhere: true }) }
}

/**
 * Returns the known workspace that the person may have moved to this folder. Its own folder isn't there, but that could also be on a disk
 * that is unplugged, and this one a backup. Only the person can tell, and they may have been wrong about the folder where it was before.
 */
export function possibleOriginal({ workspaces }: Registry, folder: string): RegistryEntry | undefined {
  const { id } = readWorkspaceIdentity(folder)
  const own = workspaces.find((entry) => isSamePlace(entry.path, folder))
  if (id === undefined || (own && !holdsAnother({ workspaces }, own))) return undefined
  return workspaces.find(({ movedFrom, path: known, workspaceId }) => {
    const wasHere = movedFrom !== undefined && isSamePlace(movedFrom, folder)
    return workspaceId === id && (wasHere || readWorkspaceIdentity(known).id !== id)
  })
}

/**
 * Whether a workspace's folder now holds another one that this computer knows, for example because two disks of the same name have swapped
 * their places.
 */
export function holdsAnother({ workspaces }: Registry, { id, path: folder, workspaceId }: RegistryEntry): boolean {
  const found = readWorkspaceIdentity(folder).id
  if (found === undefined || workspaceId === undefined || found === workspaceId) return false
  return workspaces.some((other) => other.id !== id && other.workspaceId === found)
}

export const isFolder = (place: string) => {
  try {
    return !isOnSilentDisk(place) && statSync(place).isDirectory()
  } catch {
    return false
  }
}

/** Whether the folder contains anything except file managers' own files. Returns true if its contents can't be listed. */
export function holdsAnything(folder: string): boolean {
  try {
    return readdirSync(folder).some((name) => !isFileManagerRecord(name))
  } catch (error) {
    return codeOf(error) !== 'ENOENT'
  }
}

function makeFolder(folder: string) {
  try {
    mkdirSync(folder, { recursive: true })
    return true
  } catch {
    // There is a file in its place, or the disk is missing. Whoever opens the folder will report that.
    return false
  }
}

const fallbackIn = (registry: Registry, userDataDir: string): RegistryEntry =>
  registry.workspaces.find(({ id }) => id === DEFAULT_WORKSPACE_ID) ?? { id: DEFAULT_WORKSPACE_ID, path: defaultWorkspacePath(userDataDir) }

const resolvedFrom = ({ id, path: folder }: RegistryEntry, pinned: boolean): ResolvedWorkspace => ({
  id,
  isDefault: id === DEFAULT_WORKSPACE_ID,
  path: folder,
  pinned,
})
