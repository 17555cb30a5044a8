import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { doubtLater, refusingDisks } from '@tesselwick/workspace/lib/files/refusing-disks.ts'
import { withReserve } from '@tesselwick/workspace/lib/files/reserve.ts'
import { workOnDrafts, type DraftWork } from '../../draft-files/draft-work.ts'

export type DoWork = <Name extends keyof DraftWork>(
  name: Name,
  ...input: Parameters<DraftWork[Name]>
) => Promise<ReturnType<DraftWork[Name]>>

/** For the computer's own disk, without which nothing works anyway. */
const doWorkHere = (async (name, ...input) => workOnDrafts(name, input)) as DoWork

/** After this long, what the person writes is kept elsewhere until the disk answers. Slow ones need a part of a second to write. */
const ANSWERS_WITHIN_MS = 700

export type DraftDisk = ReturnType<typeof createDraftDisk>

/** The disk with a workspace's data folder, as its drafts use it. Nobody has to wait long for a disk that gives no answer. */
export function createDraftDisk(dataDir: string, doWork: DoWork = doWorkHere) {
  /** Ends with the last thing that the disk holds up. */
  let heldUp: Promise<unknown> | undefined
  const isSilent = () => heldUp !== undefined || refusingDisks.get().some(({ folder, why }) => why === 'silent' && folder === dataDir)
  const noAnswer = () => withCode('ETIMEDOUT', 'the disk gives no answer')

  return {
    /** Rejects with the disk's error, or with ETIMEDOUT if it doesn't answer in time. The work may then still be done, in its turn. */
    do: (async (name, ...input) => {
      if (isSilent()) throw noAnswer()
      const hasAnswered = doubtLater(dataDir)
      const isUrgent = name === 'write' || name === 'makeFolder'
      const work = isUrgent ? withReserve(dataDir, () => doWork(name, ...input)) : doWork(name, ...input)
      const end = () => {
        hasAnswered()
        if (heldUp === ended) heldUp = undefined
      }
      const ended = work.then(end, end)
      return withinTimeout(work, ANSWERS_WITHIN_MS, () => {
        heldUp = ended
        return noAnswer()
      })
    }) as DoWork,
    isSilent,
    /** Whether anything that was begun isn't done yet although the time is up. */
    isHeldUp: (): boolean => heldUp !== undefined,
    /** Resolves when the disk has done what it held up, or after this time. */
    async whenAnswered(withinMs: number): Promise<void> {
      if (heldUp) await withinTimeout(heldUp, withinMs)
    },
  }
}
