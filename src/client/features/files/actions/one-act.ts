import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { ORPCError } from '@orpc/client'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'

/** How long an undo waits for actions that are still running. */
const UNDO_WAITS_MS = 1000

const underWay = new Set<Promise<unknown>>()

/** Runs several calls as one action. A single undo reverts all of them, even while only some are done. */
async function asOneAct<Value>(work: (act: string) => Promise<Value>): Promise<Value> {
  const acting = work(crypto.randomUUID())
  underWay.add(acting)
  try {
    return await acting
  } finally {
    underWay.delete(acting)
  }
}

/** Each of them mostly waits for a disk. */
const AT_ONCE = 8

/**
 * Does the same to each of many things, a few at a time, and returns the errors. A failure doesn't stop the others, unless all of them
 * would fail the same way. Then only the calls already running are finished.
 */
export const eachInOneAct = <Each>(
  all: readonly Each[],
  work: (each: Each, act: string) => Promise<void>,
  atOnce = AT_ONCE,
): Promise<unknown[]> =>
  asOneAct(async (act) => {
    const failures: unknown[] = []
    await fewAtOnce(all, atOnce, async (each) => {
      if (failures.every(isOfOneThing)) await work(each, act).catch((error: unknown) => failures.push(error))
    })
    return failures
  })

/** Errors that affect everything: the whole disk refuses, or Windows protects the folder. */
const OF_ALL: readonly string[] = ['STORAGE_ERROR', 'WINDOWS_PROTECTION']
/** An unexpected error may also affect everything. */
const isOfOneThing = (error: unknown): boolean => error instanceof ORPCError && error.defined && !OF_ALL.includes(error.code)

/** Whether all running actions are done, or finish soon. */
export const areActsDone = (): Promise<boolean> =>
  withinTimeout(
    Promise.allSettled(underWay).then(() => true),
    UNDO_WAITS_MS,
    () => false,
  )
