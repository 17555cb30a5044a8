import { lstatSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { DeviceIdSchema } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { nextUlid } from '@tesselwick/workspace/lib/ids/mint.ts'
import { MACHINE_STATE_NAME } from '../../../base/machine-settings-names.ts'
import { placeOnDisk } from '../finding/place-on-disk.ts'
import { isSamePlace } from '../folder-checks/path-key.ts'
import { readWorkspaceIdentity, readWorkspaceIdentityToChange, writeWorkspaceIdentity } from '../identity.ts'
import { claimMachineDir, readOwner, workspaceMachineDirOf, writeOwner } from '../machine-folder.ts'
import { changeRegistry, readRegistry, withEntry, withRegistryLock, type RegistryEntry } from '../registry/registry.ts'

/**
 * Gives a workspace an id and a machine folder. A copy of a workspace that this computer still has gets a new id, and so neither the keys
 * nor the browser profile of the original. Throws if the identity file exists but can't be read. Only one process does this at a time, so
 * that two that open a workspace together agree on one id.
 */
export function settleWorkspace(given: { newId?: () => string; userDataDir: string; workspace: { id: string; path: string } }): string {
  const { newId = nextUlid, userDataDir, workspace } = given
  return withRegistryLock(userDataDir, () => {
    const { workspaces } = readRegistry(userDataDir)
    const identity = readWorkspaceIdentityToChange(workspace.path)
    const entry = workspaces.find(({ id }) => id === workspace.id)
    const known = identity.id ?? entry?.workspaceId
    const namesakes = workspaces.filter((other) => known !== undefined && other.id !== workspace.id && other.workspaceId === known)
    // The original may be on a disk that is unplugged. It keeps its id.
    const isCopy = namesakes.some(
      (other) =>
        !isSamePlace(other.path, workspace.path) && (entry?.workspaceId !== known || readWorkspaceIdentity(other.path).id === known),
    )
    const workspaceId = known === undefined || isCopy ? newId() : known
    if (identity.id !== workspaceId) writeWorkspaceIdentity(workspace.path, { id: workspaceId })
    const machineDir = workspaceMachineDirOf(userDataDir, workspace.id)
    if (entry && entry.workspaceId !== workspaceId) {
      const isRenamed = entry.workspaceId !== undefined && !namesakes.length && isKnownIn(workspace.path, userDataDir)
      if (isRenamed && readOwner(machineDir) === entry.workspaceId) writeOwner(machineDir, workspaceId)
      const isFromElsewhere = entry.isFromElsewhere || isReplaced(entry, userDataDir)
      changeRegistry(userDataDir, (registry) => withEntry(registry, { ...entry, workspaceId, ...(isFromElsewhere && { isFromElsewhere }) }))
    }
    notePlace(workspace, userDataDir)
    return claimMachineDir(machineDir, workspaceId, entry?.workspaceId === workspaceId)
  })
}

function notePlace({ id, path: folder }: { id: string; path: string }, userDataDir: string) {
  try {
    const entry = readRegistry(userDataDir).workspaces.find((known) => known.id === id)
    const onDisk = placeOnDisk(folder)
    if (!entry || isDeepStrictEqual(entry.onDisk, onDisk)) return
    changeRegistry(userDataDir, (registry) => withEntry(registry, { ...entry, onDisk }))
  } catch {
    // The disk is full, for example. The next launch tries again.
  }
}

/**
 * Whether a known workspace's folder now holds another workspace that this computer has never opened. If two computers open a shared folder
 * before it has an id, each creates one and the sync service keeps only one of them. That still counts as the same workspace.
 */
export function isReplaced({ path: folder, workspaceId }: RegistryEntry, userDataDir: string): boolean {
  const { id } = readWorkspaceIdentity(folder)
  return workspaceId !== undefined && id !== undefined && id !== workspaceId && !isKnownIn(folder, userDataDir)
}

/** Whether this computer has ever written to the workspace in this folder. */
function isKnownIn(folder: string, userDataDir: string): boolean {
  const state = readJsonRecordSync(path.join(userDataDir, `${MACHINE_STATE_NAME}.json`))
  const device = DeviceIdSchema.safeParse(state.kind === 'read' ? state.record.deviceId : undefined)
  const place = device.success ? path.join(workspaceLayout(folder).devicesDir, device.data) : undefined
  return place !== undefined && lstatSync(place, { throwIfNoEntry: false })?.isDirectory() === true
}
