import { mkdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { entryExists, freeNameAmong, readEntries, takenNamesIn } from '../entries.ts'
import { arrivingAt, mergeEntrySync, moveEntrySync, removeEmptyFolder } from '../move-entries.ts'
import type { UpgradeReport } from '../report.ts'

/** Moves things of one workspace. Neither operation ever writes over anything. */
export type Mover = {
  /** Moves a file or folder whole. Throws where something is at the target. */
  move: (source: string, target: string) => void
  /** Moves an entry into a place, and what is in a folder into the folder there. Counts and tells what stays since its place is taken. */
  merge: (source: string, target: string, report: UpgradeReport) => boolean
  /** An empty folder in which something can be read from a copy. */
  scratch: () => string
}

/** In the data folder; sync services pass over it. */
const SCRATCH_NAME = '.~upgrading'
/** What was copied to another disk has such a name, beside its old place, until it is gone. */
const goneFrom = (source: string) => `${arrivingAt(source)}.gone`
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
            // A file manager writes its own again.
            if (isFileManagerRecord(path.basename(left))) return rmSync(left, { recursive: true, force: true })
            report.failed++
            report.done.push(`left ${left}: ${taken} is already there`)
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

/** What there is to move out of a folder. Clears away what a launch that was cut short had copied to another disk. */
export const entriesToMove = (folder: string): string[] =>
  readEntries(folder).filter((name) => {
    if (!GONE.test(name)) return true
    rmSync(path.join(folder, name), { recursive: true, force: true })
    return false
  })

/** Brings all that a folder holds into another one. What has a name that is taken there gets a number. */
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

/** Runs one part of a step. One that throws is counted and told, and the rest goes on. Answers whether it ran through. */
export function attempt(report: UpgradeReport, told: (error: string) => string, run: () => void): boolean {
  try {
    run()
    return true
  } catch (error) {
    report.failed++
    report.done.push(told(messageOf(error)))
    return false
  }
}
