import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { ShownDisk } from '@tesselwick/shared/refusing-disk.ts'
import { mountOf } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { refusingDisks, type RefusingDisk } from '@tesselwick/workspace/lib/files/refusing-disks.ts'
import { PRIVATE_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { distinct, liveRead } from '../../base/live-read.ts'

type Drive = { name: string; path: string }
type Naming = {
  platform: NodeJS.Platform
  /** The disks as the system's file manager lists them. */
  drives: () => Promise<readonly Drive[]>
}

/** Streams the disks that refuse what the app must save, each with its name. The system's own disk may have none. */
export const followRefusingDisks = (naming: Naming, signal?: AbortSignal): AsyncGenerator<ShownDisk[], void, void> =>
  distinct(
    liveRead({
      changes: [refusingDisks.follow],
      read: async () => {
        const shown = new Map<string, ShownDisk>()
        for (const { folder, why } of refusingDisks.get()) {
          const name = await nameOfRefusing({ folder, why }, naming)
          // One disk may refuse in several folders.
          const key = `${why} ${name}`
          shown.set(key, { name, why, hasChats: shown.get(key)?.hasChats || path.basename(folder) === PRIVATE_FOLDER_NAME })
        }
        return Array.from(shown.values())
      },
      signal,
    }),
  )

const NAMED_WITHIN_MS = 1000

async function nameOfRefusing({ folder, why }: RefusingDisk, naming: Naming): Promise<string | undefined> {
  // A disk that is gone, or gives no answer, can only be named by its place.
  if (why === 'silent') return nameByPlace(folder)
  if (why !== 'away') return settledWithin(nameOfDisk(folder, naming), NAMED_WITHIN_MS)
  const place = PLACES_OF_DISKS.exec(folder)?.[0]
  // If the disk itself is there, only the folder is missing.
  const isThere = place !== undefined && (naming.platform === 'linux' ? mountOf(folder)?.at === place : existsSync(place))
  return isThere ? undefined : nameByPlace(folder)
}

/** Where systems show disks, sticks and shares that come and go. */
const PLACES_OF_DISKS = /^(?:\/(?:run\/)?media\/[^/]+\/[^/]+|\/(?:mnt|Volumes)\/[^/]+|[A-Z]:)/i
const nameByPlace = (folder: string) => PLACES_OF_DISKS.exec(folder)?.[0].split('/').at(-1)

export async function nameOfDisk(folder: string, { drives, platform }: Naming): Promise<string | undefined> {
  if (platform === 'linux') return path.basename(await topOfDisk(folder)) || undefined
  const around = (await drives()).filter((drive) => isAtOrIn(drive.path, folder, platform))
  return around.toSorted((one, other) => other.path.length - one.path.length)[0]?.name
}

/** The folder in which a disk appears. */
async function topOfDisk(folder: string): Promise<string> {
  const above = path.dirname(folder)
  const [own, outer] = await Promise.all([stat(folder), stat(above)])
  return above === folder || own.dev !== outer.dev ? folder : topOfDisk(above)
}
