import { existsSync, realpathSync } from 'node:fs'
import path from 'node:path'
import { mounts } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { diskOf, keepsFileNumbers } from '../../../base/disks/mounts.ts'
import { identityNow } from '../../../base/files/identity.ts'
import { isDiskTop } from '../folder-checks/folder-concern.ts'
import { holdsAnything } from '../opening/choice.ts'
import type { RegistryEntry } from '../registry/registry.ts'

type PlaceOnDisk = NonNullable<RegistryEntry['onDisk']>

/** What to note about a workspace's folder, so that it is found again after it was moved. */
export function placeOnDisk(folder: string): PlaceOnDisk {
  const disk = diskOf(realpathSync.native(folder))
  const identity = keepsFileNumbers(disk) ? identityNow(folder) : null
  return { disk: disk?.at ?? '', ...(identity && { identity }) }
}

/**
 * Whether the disk of a missing workspace is connected, so that somebody must have moved or deleted the folder. Before its disk was first
 * noted, only an ordinary folder around it tells: an unplugged disk leaves an empty one, or none.
 */
export function isDiskThere(folder: string, noted: PlaceOnDisk | undefined): boolean {
  if (!noted) return !existsSync(folder) && !isDiskTop(folder, process.platform) && holdsAnything(path.dirname(folder))
  if (!noted.disk) return existsSync(path.parse(folder).root)
  return process.platform === 'linux' ? mounts().some(({ at }) => at === noted.disk) : existsSync(noted.disk)
}
