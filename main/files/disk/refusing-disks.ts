import { stat } from 'node:fs/promises'
import path from 'node:path'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { ShownDisk } from '@tesselwick/shared/refusing-disk.ts'
import { refusingDisks } from '@tesselwick/workspace/lib/files/refusing-disks.ts'
import { keptFolders } from '@tesselwick/workspace/lib/files/reserve.ts'
import { distinct, liveRead } from '../../base/live-read.ts'

type Drive = { name: string; path: string }
type Naming = {
  platform: NodeJS.Platform
  /** The disks as the system's file manager lists them. */
  drives: () => Promise<readonly Drive[]>
}

/** Streams the disks that refuse what the app must save, each with its name. The system's own disk may have none. */
export const followRefusingDisks = (naming: Naming, signal?: AbortSignal): AsyncGenerator<ShownDisk[], void, void> => {
  for (const folder of keptFolders()) void learnName(folder, naming)
  return distinct(
    liveRead({
      changes: [refusingDisks.follow],
      read: async () => {
        const shown = await Promise.all(
          refusingDisks.get().map(async ({ folder, why }) => ({ name: await learnName(folder, naming), why })),
        )
        // One disk may refuse in several folders.
        return Array.from(new Map(shown.map((disk) => [`${disk.why} ${disk.name}`, disk])).values())
      },
      signal,
    }),
  )
}

/** By folder, because a disk that is gone doesn't tell its name any more. */
const names = new Map<string, string | undefined>()
const NAMED_WITHIN_MS = 1000

async function learnName(folder: string, naming: Naming): Promise<string | undefined> {
  if (!names.has(folder)) {
    const learned = nameOfDisk(folder, naming).then((name) => void names.set(folder, name))
    await settledWithin(learned, NAMED_WITHIN_MS)
  }
  return names.get(folder)
}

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
