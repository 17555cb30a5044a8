import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { isOnSilentDisk } from '../../../base/disks/silent-disks.ts'
import { findByIdentity } from '../../../base/files/found-by-identity.ts'
import { identityNow, isStillSameFile } from '../../../base/files/identity.ts'
import { logger } from '../../../base/logger.ts'
import { hearOtherDisks } from '../hear-workspaces.ts'
import { readWorkspaceIdentity } from '../identity.ts'
import { problemWith } from '../opening/launch-verdict.ts'
import { registerFolder } from '../opening/register-folder.ts'
import { DEFAULT_WORKSPACE_ID, readRegistry } from '../registry/registry.ts'
import { isInTrash, placesNear } from './places-near.ts'

const SEARCH_LIMIT_MS = 5000

/**
 * Before a launch opens its workspace: if the folder only got another place or name, the registry learns where it is now. Costs one look at the
 * folder if it is still there.
 */
export async function followMovedWorkspace(userDataDir: string): Promise<void> {
  const { active = DEFAULT_WORKSPACE_ID, workspaces } = readRegistry(userDataDir)
  const entry = workspaces.find(({ id }) => id === active)
  const identity = entry?.onDisk?.identity
  if (!entry || !identity || entry.workspaceId === undefined || entry.pendingMove || isOnSilentDisk(entry.path)) return
  if (isStillSameFile(identity, identityNow(entry.path)) || readWorkspaceIdentity(entry.path).id === entry.workspaceId) return
  const search = async () => {
    await hearOtherDisks()
    for (const was of placesNear(entry.path)) {
      const found = await findByIdentity(identity, { was, isFolder: true, isNear: true, isOnAnyDisk: true })
      if (found !== undefined) return found
    }
    return undefined
  }
  const dir = await withinTimeout(search(), SEARCH_LIMIT_MS, () => undefined)
  if (dir === undefined || isInTrash(dir) || problemWith(dir) || readWorkspaceIdentity(dir).id !== entry.workspaceId) return
  const { rewriteStoredPaths } = (await import('../opening/workspace-upgrades.ts')).workspaceUpgrades
  const log = logger.scope('workspace')
  try {
    registerFolder({ dir, isMoved: true, userDataDir, rewriteStoredPaths })
    log.info(`The workspace’s folder was moved from ${entry.path} to ${dir}`)
  } catch (error) {
    // The disk is full, for example. The person can still choose the folder.
    log.warn(`The workspace is now in ${dir}, which could not be noted`, error)
  }
}
