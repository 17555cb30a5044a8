import os from 'node:os'
import { otherDisks } from '../../base/disks/mounts.ts'
import { hearPlaces, isOnSilentDisk, lookingAtDisks } from '../../base/disks/silent-disks.ts'
import { knownFolders } from './registry/registry.ts'

/** A sleeping disk takes some seconds to start. Only the workspace that is about to open is worth this wait. */
const SLEEPERS_TRIES = 5

/**
 * Finds out whether the disks with this computer's workspaces answer. Comes before anything looks at a workspace: a network disk whose server
 * is gone would hold up the start for ever. Costs nothing if all of them are on the computer's own disk.
 */
export async function hearWorkspaces(userDataDir: string): Promise<void> {
  const disks = otherDisks([os.homedir(), os.tmpdir(), userDataDir]).map(({ at }) => at)
  const { all, needed } = knownFolders(userDataDir)
  const hear = (folders: readonly string[]) => hearPlaces(folders, disks, lookFromStart)
  await hear(all)
  for (let tries = 0; tries < SLEEPERS_TRIES && needed.some(isOnSilentDisk); tries++) await hear(needed)
}

/** The same for all other disks of the person, before a missing workspace is looked for. */
export async function hearOtherDisks(): Promise<void> {
  const disks = otherDisks([os.homedir(), os.tmpdir()]).map(({ at }) => at)
  await hearPlaces(disks, disks, lookFromStart)
}

/** The rooms aren't joined yet. */
async function lookFromStart() {
  const { findOnDisk } = await import('../../files/disk/find-on-disk.ts')
  lookingAtDisks.from(findOnDisk).give()
}
