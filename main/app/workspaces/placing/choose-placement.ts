import path from 'node:path'
import { holdsRecords, holdsWorkspace, readWorkspaceIdentity, SETTINGS_VERSION } from '../identity.ts'
import { readOwner } from '../machine-folder.ts'
import { registerFolder } from '../opening/register-folder.ts'
import type { WorkspaceUpgrades } from '../opening/upgrades.ts'
import { readRegistry, updateRegistry, withEntry } from '../registry/registry.ts'
import type { UnplacedRun } from '../run.ts'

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
 * an id of its own. In that case the registry has already been set to open it next.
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
  if (owner === undefined) {
    if (!holdsWorkspace(place) && !holdsRecords(place)) return { kind: 'here' }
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
