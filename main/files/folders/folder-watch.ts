import { watch, type FSWatcher } from 'node:fs'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Disk } from '../disk/disk.ts'
import type { Found } from '../disk/looks.ts'

/** The names that changed in a folder, or all of it. */
export type FolderChange = ReadonlySet<string> | 'all'

type FolderWatch = {
  /** What changed since it was asked last, as soon as something has; nothing once the watch has ended. */
  next: () => Promise<FolderChange | undefined>
  /** Tells what a reading found at the path: the watch moves to a folder that took the place of another. */
  readAs: (found: Found | undefined) => void
  end: () => void
}

/** Changes that come together are told together. */
const GATHER_MS = 40
/** Beyond so many names the whole folder is read at once. */
const MOST_NAMES = 500
/** How often a folder is looked at for changes that nobody told: by another computer on a shared disk, or in a rush. */
const CHECK_MS = 3000

/** Whether two looks found one and the same thing. A disk gives the number of what was deleted to the next new one. */
export const isSameThing = (one: Found | undefined, other: Found | undefined): boolean =>
  one?.ino === other?.ino && one?.createdAt === other?.createdAt

/** The folder's own list of names, in a form that tells when it changed; nothing where there is no folder. */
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

/** Follows one folder, not what lies deeper. Begin only with a folder that the disk has just answered for. */
export function watchFolder(folder: string, services: { disk: Disk }): FolderWatch {
  let watcher: FSWatcher | undefined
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
    watcher?.close()
    watcher = undefined
    try {
      watcher = watch(folder, { persistent: false }, (_, name) => {
        // The folder itself is told by its own name.
        if (!name || name === path.basename(folder) || changed.size >= MOST_NAMES) return all()
        changed.add(name)
        wake()
      })
      watcher.on('error', () => {
        watcher?.close()
        watcher = undefined
      })
    } catch {
      // Not to be watched, or the system has no watch left: the regular look does it.
    }
  }
  /** One look after the other, also where the disk takes long to answer. */
  async function check() {
    for (;;) {
      await sleep(CHECK_MS, undefined, { ref: false })
      if (hasEnded) return
      const found = watcher && (await folderStat(folder, services).catch(() => undefined))
      if (!watcher || found?.ino !== known?.ino || found?.mtimeMs !== known?.modifiedAt) all()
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
      const isOther = known !== undefined && !isSameThing(found, known)
      known = found
      if (!isOther && watcher) return
      begin()
      // What changed since it was read nobody told.
      if (isOther) all()
    },
    end() {
      hasEnded = true
      watcher?.close()
      wake()
    },
  }
}
