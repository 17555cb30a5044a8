import { mkdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { entryExists, freeNameAmong, readEntries, takenNamesIn } from '../entries.ts'
import { temporaryCopyOf, mergeEntrySync, moveEntrySync, removeEmptyFolder } from '../move-entries.ts'
import { whyLeft, whyTaken, type UpgradeReport } from '../report.ts'

/** Moves files within one workspace. Never overwrites anything. */
export type Mover = {
  /** Moves a file or folder as a whole. Throws if the target exists. */
  move: (source: string, target: string) => void
  /** Moves an entry to a place, merging folders that exist in both. Reports what stays because its name is taken. */
  merge: (source: string, target: string, report: UpgradeReport) => boolean
  /** Returns an empty folder for reading something from a copy. */
  scratch: () => string
}

/** In the data folder. Sync services ignore this name. */
const SCRATCH_NAME = '.~upgrading'
/** The temporary name of an original that was copied to another disk, until it is deleted. */
const goneFrom = (source: string) => `${temporaryCopyOf(source)}.gone`
const GONE = /^\.~.+\.moving\.gone$/

export function createMover(rootDir: string): Mover {
  const withAside = <Answer>(source: string, run: (gone: string) => Answer): Answer => {
    const gone = goneFrom(source)
    const clear = () => {
      if (entryExists(gone)) rmSync(gone, { recursive: true, force: true })
    }
    clear()
    const answer = run(gone)
    clear()
    return answer
  }
  return {
    move: (source, target) =>
      withAside(source, (gone) => {
        if (entryExists(target)) throw new Error(`${target} is already there`)
        moveEntrySync(source, target, gone)
      }),
    merge: (source, target, report) =>
      withAside(source, (gone) =>
        mergeEntrySync({
          source,
          target,
          aside: gone,
          onTaken(left, taken) {
            // File managers recreate their own files.
            if (isFileManagerRecord(path.basename(left))) return rmSync(left, { recursive: true, force: true })
            report.left.push({ where: left, reason: whyTaken(taken) })
          },
        }),
      ),
    scratch() {
      const folder = path.join(workspaceLayout(rootDir).dataDir, SCRATCH_NAME)
      rmSync(folder, { recursive: true, force: true })
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      return folder
    },
  }
}

/** Returns what has to be moved out of a folder. Deletes originals that an interrupted launch had already copied to another disk. */
export const entriesToMove = (folder: string): string[] =>
  readEntries(folder).filter((name) => {
    if (!GONE.test(name)) return true
    rmSync(path.join(folder, name), { recursive: true, force: true })
    return false
  })

/** Moves everything in a folder into another one. Entries whose names are taken get a number. */
export function mergeDirInto(source: string, target: string, { move }: Mover, name: string, report: UpgradeReport): void {
  const taken = takenNamesIn(target)
  for (const entry of entriesToMove(source)) {
    const from = path.join(source, entry)
    const free = freeNameAmong(taken, entry)
    const to = path.join(target, free)
    taken.add(free.toLowerCase())
    if (free !== entry) report.done.push(`${name}: moved ${from} to ${to}, its own name taken`)
    move(from, to)
  }
  removeEmptyFolder(source)
}

/** Runs one part of a step. If it throws, reports what was left, and lets the rest continue. Returns whether it succeeded. */
export function attempt(report: UpgradeReport, where: string, run: () => void): boolean {
  try {
    run()
    return true
  } catch (error) {
    report.left.push({ where, reason: whyLeft(error) })
    return false
  }
}
