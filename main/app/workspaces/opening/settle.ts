import { nextUlid } from '@tesselwick/workspace/lib/ids/mint.ts'
import { isSamePlace } from '../folder-checks/path-key.ts'
import { readWorkspaceIdentity, readWorkspaceIdentityToChange, writeWorkspaceIdentity } from '../identity.ts'
import { claimMachineDir, workspaceMachineDirOf } from '../machine-folder.ts'
import { changeRegistry, readRegistry, withEntry, withRegistryLock } from '../registry/registry.ts'

/**
 * Gives a workspace its own id and its machine folder. A copy of a workspace that this computer still
 * has gets a new id, and so no keys and no browser profile of its source. Throws when the identity is
 * there and cannot be read. One process at a time: two that open a workspace together agree on one id.
 */
export function settleWorkspace(given: { newId?: () => string; userDataDir: string; workspace: { id: string; path: string } }): string {
  const { newId = nextUlid, userDataDir, workspace } = given
  return withRegistryLock(userDataDir, () => {
    const { workspaces } = readRegistry(userDataDir)
    const identity = readWorkspaceIdentityToChange(workspace.path)
    const entry = workspaces.find(({ id }) => id === workspace.id)
    const known = identity.id ?? entry?.workspaceId
    const isCopy = workspaces.some(
      (other) =>
        known !== undefined &&
        other.id !== workspace.id &&
        other.workspaceId === known &&
        !isSamePlace(other.path, workspace.path) &&
        readWorkspaceIdentity(other.path).id === known,
    )
    const workspaceId = known === undefined || isCopy ? newId() : known
    if (identity.id !== workspaceId) writeWorkspaceIdentity(workspace.path, { id: workspaceId })
    if (entry && entry.workspaceId !== workspaceId) {
      changeRegistry(userDataDir, (registry) => withEntry(registry, { ...entry, workspaceId }))
    }
    return claimMachineDir(workspaceMachineDirOf(userDataDir, workspace.id), workspaceId, entry?.workspaceId === workspaceId)
  })
}
