import { stat } from 'node:fs/promises'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { fullDisks } from '@tesselwick/workspace/lib/files/reserve.ts'
import { distinct, liveRead } from '../../base/live-read.ts'

type Drive = { name: string; path: string }
type Naming = {
  platform: NodeJS.Platform
  /** The disks as the system's file manager lists them. */
  drives: () => Promise<readonly Drive[]>
}

/** Streams the names of the disks that have no room left, even for what the app must save. The system's own disk may have no name. */
export const followFullDisks = (naming: Naming, signal?: AbortSignal): AsyncGenerator<{ name?: string }[], void, void> =>
  distinct(
    liveRead({
      changes: [fullDisks.follow],
      read: () => Promise.all(fullDisks.get().map(async ({ folder }) => ({ name: await nameOfDisk(folder, naming) }))),
      signal,
    }),
  )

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
