import { existsSync } from 'node:fs'
import path from 'node:path'
import { nextUlid } from '@tesselwick/workspace/lib/ids/mint.ts'
import { isSamePlace } from '../folder-checks/path-key.ts'
import { holdsRecords, holdsWorkspace, readWorkspaceIdentity, SETTINGS_VERSION } from '../identity.ts'
import { readOwner } from '../machine-folder.ts'
import { holdsAnything } from '../opening/choice.ts'
import { registerFolder } from '../opening/register-folder.ts'
import type { WorkspaceUpgrades } from '../opening/upgrades.ts'
import { changeRegistry, freeId, idForPath, readRegistry, updateRegistry, withEntry, withRegistryLock } from '../registry/registry.ts'
import type { UnplacedRun } from '../run.ts'
import { beginIn } from './place-workspace.ts'

/** `restart` means that the workspace opens in a new process, under that local id. */
type Placement = { kind: 'here' } | { kind: 'restart'; id: string }

type Choosing = {
  folder: string
  /** Whether the person says that they moved a known workspace there. */
  isMoved?: boolean
  run: UnplacedRun
  userDataDir: string
  rewriteStoredPaths?: WorkspaceUpgrades['rewriteStoredPaths']
}

/**
 * Decides whether a process without a workspace folder can open this one itself. If its machine folder holds the sign-ins of another
 * workspace, which may be lost and turn up again, or if the computer knows the one in this folder under another local id, it must open under
 * an id of its own. In that case the registry has already been set to open it next, and a new workspace has been made: a launch makes none where
 * it knows one.
 */
export function choosePlacement({ folder, isMoved = false, rewriteStoredPaths, run, userDataDir }: Choosing): Placement {
  const place = path.resolve(folder)
  const { chatRecordsConverted, formatVersion, id: workspaceId, settingsVersion } = readWorkspaceIdentity(place)
  const { workspaces } = readRegistry(userDataDir)
  const known = workspaces.find((entry) => entry.id === run.id)
  const owner = readOwner(run.machineDir) ?? known?.workspaceId
  const restart = (id: string): Placement => {
    updateRegistry({ userDataDir, change: (registry) => ({ ...registry, active: id }) })
    return { kind: 'restart', id }
  }
  const register = () => registerFolder({ dir: place, isMoved, userDataDir, ...(rewriteStoredPaths && { rewriteStoredPaths }) })
  if (!holdsWorkspace(place) && !holdsRecords(place)) return owner === undefined ? { kind: 'here' } : restart(beginAnew(place, userDataDir))
  if (owner === undefined) {
    if (workspaceId !== undefined && workspaces.some((entry) => entry.workspaceId === workspaceId)) return restart(register())
  } else {
    const id = register()
    if (id !== run.id || owner !== workspaceId) return restart(id)
  }
  const isUpgraded = formatVersion >= 1 && settingsVersion >= SETTINGS_VERSION && chatRecordsConverted
  // A new launch has to finish the move, or upgrade an older format, before anything in the workspace is open.
  if (isUpgraded && !known?.pendingMove) return { kind: 'here' }
  updateRegistry({
    userDataDir,
    change(registry) {
      const before = registry.workspaces.find(({ id }) => id === run.id)
      const isKnown = workspaceId !== undefined && before?.workspaceId === workspaceId
      return withEntry(registry, { ...before, id: run.id, path: place, ...(!isKnown && { isFromElsewhere: true }) })
    },
  })
  return restart(run.id)
}

/**
 * Makes a workspace under a local id of its own, and returns that id. If a lost one was in this place, its entry keeps the sign-ins, in case its
 * folder turns up again.
 */
function beginAnew(folder: string, userDataDir: string): string {
  return withRegistryLock(userDataDir, () => {
    const isFromElsewhere = holdsAnything(folder)
    beginIn(folder, nextUlid())
    const registry = readRegistry(userDataDir)
    const id = idForPath(registry, folder)
    const isTaken = (place: string) => existsSync(place) || registry.workspaces.some((entry) => isSamePlace(entry.path, place))
    const nowhere = freeId(`${folder} (moved or deleted)`, isTaken)
    const others = registry.workspaces.map((entry) => (isSamePlace(entry.path, folder) ? { ...entry, path: nowhere } : entry))
    const begun = { id, path: folder, ...(isFromElsewhere && { isFromElsewhere }) }
    changeRegistry(userDataDir, (current) => ({ ...current, workspaces: [...others, begun] }))
    return id
  })
}
