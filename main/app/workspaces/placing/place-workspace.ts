import { existsSync, rmdirSync } from 'node:fs'
import path from 'node:path'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { nextUlid } from '@tesselwick/workspace/lib/ids/mint.ts'
import { isTakenOver } from '../../../permissions/taken-over.ts'
import { holdsRecords, holdsWorkspace, populateWorkspace, readWorkspaceIdentity, writeWorkspaceIdentity } from '../identity.ts'
import { holdsAnything } from '../opening/choice.ts'
import { settleFolders } from '../opening/settle-folders.ts'
import type { WorkspaceUpgrades } from '../opening/upgrades.ts'
import { DEFAULT_WORKSPACE_ID, updateRegistry, withEntry, type RegistryEntry } from '../registry/registry.ts'
import type { OpenedWorkspace, UnplacedRun } from '../run.ts'

type Placing = {
  folder: string
  run: UnplacedRun
  userDataDir: string
  log: Logger
  packaged: boolean
  upgrades?: Partial<WorkspaceUpgrades>
  home?: string
  now?: number
}

/**
 * Creates a workspace in a folder, or uses the one in it, for a process that has none yet and that `choosePlacement` lets do so. Keeps the
 * current machine folder, and with it the windows' state and the sign-ins. If the folder can't be written, throws before anything is recorded.
 */
export function placeWorkspace(given: Placing): OpenedWorkspace {
  const { home, log, now = Date.now(), packaged, run, upgrades = {}, userDataDir } = given
  const { id, machineDir } = run
  const folder = path.resolve(given.folder)
  const isNew = !holdsWorkspace(folder)
  // An existing folder may contain files that an earlier version would have read as permissions.
  const wasEmpty = !holdsAnything(folder)
  if (isNew) beginIn(folder, nextUlid())
  let isTrusted = false
  updateRegistry({
    userDataDir,
    change(registry) {
      const found: Partial<RegistryEntry> = registry.workspaces.find((entry) => entry.id === id) ?? {}
      const { isFromElsewhere, workspaceId: before, ...known } = found
      isTrusted = wasEmpty || (before !== undefined && before === readWorkspaceIdentity(folder).id && !isFromElsewhere)
      const marks = { ...(!isNew && before && { workspaceId: before }), ...(!isTrusted && { isFromElsewhere: true }) }
      const entry = { ...(!isNew && known), ...marks, id, path: folder, lastOpenedAt: now }
      return { ...withEntry(registry, entry), active: id }
    },
  })
  log.info(`Workspace ${id}: ${isNew ? 'made' : 'opened'} at ${folder}`)
  const workspace = { id, isDefault: id === DEFAULT_WORKSPACE_ID, path: folder, pinned: false }
  for (const line of upgrades.migrateWorkspaceSettings?.({ packaged, userDataDir, workspace }) ?? [])
    log.info(`Settings migration: ${line}`)
  const isFirstTimeHere = !existsSync(path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.permissions))
  const settling = { log, userDataDir, workspace, ...(home !== undefined && { home }) }
  const trust = { isTakenOver: isTakenOver(machineDir), isTrusted }
  const opened = upgrades.settleMachineFolders?.({ ...settling, ...trust }) ?? settleFolders(settling)
  return { ...opened, ...trust, isFirstTimeHere }
}

/** Makes a workspace in a folder. If that fails, leaves nothing behind. */
export function beginIn(folder: string, id: string): void {
  const identity = { color: 'gray', id, name: path.basename(folder) }
  try {
    // Records without an identity come from an earlier version. The settings' migration knows how far they have been upgraded.
    if (holdsRecords(folder)) writeWorkspaceIdentity(folder, identity)
    else populateWorkspace({ ...identity, dir: folder })
  } catch (error) {
    try {
      rmdirSync(workspaceLayout(folder).dataDir)
    } catch {
      // The folder wasn't created, or something is in it.
    }
    throw error
  }
}
