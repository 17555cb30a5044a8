import path from 'node:path'
import { isSamePlace } from '../folder-checks/path-key.ts'
import { holdsRecords, holdsWorkspace, readWorkspaceIdentity, SETTINGS_VERSION } from '../identity.ts'
import { readOwner } from '../machine-folder.ts'
import { registerWorkspaceFolder } from '../opening/register-folder.ts'
import type { WorkspaceUpgrades } from '../opening/upgrades.ts'
import { readRegistry, updateRegistry, withEntry } from '../registry/registry.ts'
import type { UnplacedRun } from '../run.ts'

/** `restart` means that the workspace opens in a new process, under that local id. */
type Placement = { kind: 'here' } | { kind: 'restart'; id: string }

type Choosing = {
  folder: string
  run: UnplacedRun
  userDataDir: string
  rewriteStoredPaths?: WorkspaceUpgrades['rewriteStoredPaths']
}

/**
 * Decides whether a process without a workspace folder can open this one itself. If the computer knows that workspace under another local
 * id, its keys are stored there, so it must open under that id. In that case the registry has already been set to open it next.
 */
export function choosePlacement({ folder, rewriteStoredPaths, run, userDataDir }: Choosing): Placement {
  const place = path.resolve(folder)
  if (!holdsWorkspace(place) && !holdsRecords(place)) return { kind: 'here' }
  const { chatRecordsConverted, formatVersion, id: workspaceId, settingsVersion } = readWorkspaceIdentity(place)
  const { workspaces } = readRegistry(userDataDir)
  const isElsewhere = workspaceId !== undefined && workspaces.some((entry) => entry.id !== run.id && entry.workspaceId === workspaceId)
  const owner = readOwner(run.machineDir)
  const isOurs = !isElsewhere && (owner === undefined || owner === workspaceId)
  const restart = (id: string): Placement => {
    updateRegistry({ userDataDir, change: (registry) => ({ ...registry, active: id }) })
    return { kind: 'restart', id }
  }
  if (isOurs) {
    const known = workspaces.find((entry) => entry.id === run.id)
    // The person moved the folder while the app was closed.
    if (known && workspaceId !== undefined && known.workspaceId === workspaceId && !isSamePlace(known.path, place))
      rewriteStoredPaths?.({ machineDir: run.machineDir, moves: [{ from: known.path, to: place }], rootDir: place })
    if (formatVersion >= 1 && settingsVersion >= SETTINGS_VERSION && chatRecordsConverted) return { kind: 'here' }
    // An older format has to be upgraded by a new launch, before anything in the workspace is open.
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
  const id = registerWorkspaceFolder({ dir: place, userDataDir, ...(rewriteStoredPaths && { rewriteStoredPaths }) })
  return id === undefined ? { kind: 'here' } : restart(id)
}
