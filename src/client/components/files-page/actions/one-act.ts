import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { ORPCError } from '@orpc/client'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'

/** How long an undo waits for what is still under way. */
const UNDO_WAITS_MS = 1000

const underWay = new Set<Promise<unknown>>()

/** Does something to several things at once, a call for each. One undo means all of them, also while only some are done. */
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
 * Does the same to each of many things, a few at a time, and answers why it failed for some. That stops none of the others, unless it is
 * a failure that they would all meet: then only what is under way is brought to its end.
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

/** The whole disk refuses, or Windows guards the folder. */
const OF_ALL: readonly string[] = ['STORAGE_ERROR', 'WINDOWS_PROTECTION']
/** A fault that nobody foresaw may be of all, too. */
const isOfOneThing = (error: unknown): boolean => error instanceof ORPCError && error.defined && !OF_ALL.includes(error.code)

/** Whether all that was begun is done, or soon is. */
export const areActsDone = (): Promise<boolean> =>
  withinTimeout(
    Promise.allSettled(underWay).then(() => true),
    UNDO_WAITS_MS,
    () => false,
  )
