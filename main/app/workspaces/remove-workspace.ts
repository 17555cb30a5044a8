/*
 * Takes a listed workspace off this computer: its data folder and machine folder go to the trash,
 * its sessions end and its registry entry is dropped. The order matters, since the tokens must be
 * read while the keys are still in place, and a failed move must leave the sessions and the entry
 * as they were.
 */
import { lstatSync } from 'node:fs'
import path from 'node:path'
import { unwrap } from '@tesselwick/shared/result.ts'
import { WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { logger } from '../../base/logger.ts'
import { platformOrigin } from '../../platform/services.ts'
import { readBearerTokensIn } from '../../platform/session/session-store.ts'
import { revokeSession } from '../../platform/sign-in/revoke-session.ts'
import { removeEmptyFolder } from '../../upgrades/move-entries.ts'
import { getDesktop } from '../desktop.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { readOwner, workspaceMachineDirOf } from './machine-folder.ts'
import { unregisterWorkspace, type WorkspaceListing } from './registry/listing.ts'
import { readRegistry } from './registry/registry.ts'

/** Moves a workspace to the trash, together with this computer's data for it. The caller checks whether it may be deleted. */
export async function removeWorkspace({ id, identity, isReachable, isRegistered, path: folder }: WorkspaceListing): Promise<void> {
  const userDataDir = getUserDataDir()
  const machineDir = workspaceMachineDirOf(userDataDir, id)
  const owner = readOwner(machineDir)
  // An unregistered workspace takes its id from its folder name, which may equal the id of a
  // registered one. The machine folder is therefore touched only if its noted owner matches.
  // Without a readable identity, the registration and a noted owner suffice.
  const isOwn = isRegistered && owner !== undefined && (identity.id === undefined || owner === identity.id)
  const sessions = isOwn ? ownSessions(id, userDataDir) : []

  const { system } = getDesktop().capabilities
  if (!system) throw new Error('Folders can’t be moved to the Trash on this computer')
  const { dataDir } = workspaceLayout(folder)
  // The machine folder comes last, so the keys stay if the data folder can't be moved.
  const going = [...(isReachable ? [dataDir] : []), ...(isOwn ? [machineDir] : [])]
  // Skips what is already gone, so a removal that stopped halfway can be repeated.
  for (const each of going) if (lstatSync(each, { throwIfNoEntry: false })) unwrap(await system.trash([each]))
  if (isReachable) removeEmptyFolder(folder)
  // Sign out only now: if the workspace couldn't be moved to the trash, it must stay signed in.
  await Promise.all(sessions.map(endSession))
  unregisterWorkspace({ dir: folder, userDataDir })
}

/**
 * Keeps the tokens that no other registered workspace holds for the same origin. If two workspaces
 * share a token, removing the first returns nothing for it, and removing the second returns it.
 */
function ownSessions(id: string, userDataDir: string): [origin: string, token: string][] {
  const tokensOf = (each: string) => readBearerTokensIn(path.join(workspaceMachineDirOf(userDataDir, each), WORKSPACE_MACHINE_ENTRIES.keys))
  const others = readRegistry(userDataDir).workspaces.flatMap((entry) => (entry.id === id ? [] : [tokensOf(entry.id)]))
  return Object.entries(tokensOf(id)).filter(([origin, token]) => !others.some((tokens) => tokens[origin] === token))
}

async function endSession([origin, token]: [origin: string, token: string]) {
  // A refusal is only logged, because the folders are already in the trash and the entry must
  // still be removed.
  const { ok } = await (origin === platformOrigin() ? revokeSession(token) : revokeSession(token, origin))
  if (!ok) logger.warn("Could not end the deleted workspace's session")
}
