import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { watchOne } from '@tesselwick/workspace/lib/files/watch-devices.ts'
import type { Disk } from '../disk/disk.ts'
import type { Found } from '../disk/looks.ts'

/** The names that changed in a folder, or `all` if any of them may have. */
export type FolderChange = ReadonlySet<string> | 'all'

type FolderWatch = {
  /** Resolves once something has changed, with everything that changed since the last call. Returns undefined once the watch has ended. */
  next: () => Promise<FolderChange | undefined>
  /**
   * Call this after reading the folder, with what was found at the path. If another folder has taken its place, the watch moves to that
   * one.
   */
  readAs: (found: Found | undefined) => void
  end: () => void
}

/** Changes within this time are reported together. */
const GATHER_MS = 40
/** With more changed names than this, the whole folder is read again. */
const MOST_NAMES = 500
/**
 * How often to check a folder for changes that the system didn't report, such as those of other computers on a shared disk, or too many at
 * once.
 */
const CHECK_MS = 3000

/** Whether two looks found the same thing. The number alone doesn't tell, since a disk gives that of a deleted file to the next new one. */
export const isSameFolderIdentity = (one: Found | undefined, other: Found | undefined): boolean =>
  one?.ino === other?.ino && one?.createdAt === other?.createdAt

/** The stats of the folder itself, which change with its list of names; undefined if there is no folder. */
export async function folderStat(hostPath: string, { disk }: { disk: Disk }): Promise<{ ino: number; mtimeMs: number } | undefined> {
  try {
    const { ino, kind, modifiedAt } = await disk.look('examine', { at: hostPath })
    if (kind === 'folder') return { ino, mtimeMs: modifiedAt }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
  throw Object.assign(new Error(`Not a folder: ${hostPath}`), { code: 'ENOTDIR' })
}

/** Watches one folder, but not the folders in it. Call it only right after the disk has answered for the folder. */
export function watchFolder(folder: string, services: { disk: Disk }): FolderWatch {
  let stop = () => {}
  let isWatched = false
  let known: Found | undefined
  let changed = new Set<string>()
  let isAll = false
  let hasEnded = false
  let wake = () => {}

  const all = () => {
    isAll = true
    wake()
  }
  function begin() {
    stop()
    isWatched = true
    const heard = (name: string | undefined) => {
      // A change to the folder itself is reported under its own name.
      if (!name || name === path.basename(folder) || changed.size >= MOST_NAMES) return all()
      changed.add(name)
      wake()
    }
    // If the folder can't be watched, the regular check still finds changes.
    stop = watchOne(folder, { persistent: false }, heard, () => {
      isWatched = false
    })
  }
  /** Checks one after the other, even if the disk takes long to answer. */
  async function check() {
    for (;;) {
      await sleep(CHECK_MS, undefined, { ref: false })
      if (hasEnded) return
      const found = isWatched ? await folderStat(folder, services).catch(() => undefined) : undefined
      if (!isWatched || found?.ino !== known?.ino || found?.mtimeMs !== known?.modifiedAt) all()
    }
  }
  begin()
  void check()

  return {
    async next() {
      while (!isAll && !changed.size && !hasEnded) {
        await new Promise<void>((resolve) => {
          wake = resolve
        })
      }
      if (!hasEnded) await sleep(GATHER_MS)
      if (hasEnded) return undefined
      const change = isAll ? 'all' : changed
      changed = new Set()
      isAll = false
      return change
    },
    readAs(found) {
      const isOther = known !== undefined && !isSameFolderIdentity(found, known)
      known = found
      if (!isOther && isWatched) return
      begin()
      // The folder has changed since it was read, and no change was reported.
      if (isOther) all()
    },
    end() {
      hasEnded = true
      stop()
      wake()
    },
  }
}
