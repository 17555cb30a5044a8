import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import type { Disk } from '../disk/disk.ts'
import { whenDisksAnswer } from '../disk/when-disk-answers.ts'

/** If nothing is finished for this long, the reason may be a disk that is gone. */
const LOOK_AFTER_MS = 5000
/** How long such a disk may take to answer. */
const ANSWERS_WITHIN_MS = 5000

export type UnfinishedActs = {
  /** Makes the app finish this work before it ends. `places` are paths on the disks that the work needs. */
  add<Outcome>(work: Promise<Outcome>, places: readonly string[]): Promise<Outcome>
  /** Settles once everything is finished, or if a disk that the rest needs doesn't answer. */
  finish(): Promise<void>
}

/** What the person has asked for and nothing tells of if it is cut off, such as a thousand deletions. */
export function createUnfinishedActs(
  disk: Disk,
  { lookAfterMs = LOOK_AFTER_MS, answersWithinMs = ANSWERS_WITHIN_MS } = {},
): UnfinishedActs {
  const unfinished = new Map<Promise<unknown>, readonly string[]>()
  let finished = 0
  const areDisksThere = () => {
    const answered = whenDisksAnswer(Array.from(unfinished.values()).flat(), disk).then(() => true)
    return settledWithin(answered, answersWithinMs, { ref: true })
  }
  return {
    async add(work, places) {
      unfinished.set(work, places)
      try {
        return await work
      } finally {
        unfinished.delete(work)
        finished++
      }
    },
    async finish() {
      while (unfinished.size) {
        const before = finished
        await settledWithin(Promise.allSettled(unfinished.keys()), lookAfterMs, { ref: true })
        if (finished === before && !(await areDisksThere())) return
      }
    },
  }
}
