import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'

/** How long an undo waits for what is still under way. */
const UNDO_WAITS_MS = 1000

const underWay = new Set<Promise<unknown>>()

/** Does something to several things at once, a call for each. One undo means all of them, also while only some are done. */
export async function asOneAct<Value>(work: (act: string) => Promise<Value>): Promise<Value> {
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

/** Does the same to each of many things, a few at a time. What is under way when one fails is still brought to its end. */
export const eachInOneAct = <Each>(all: readonly Each[], work: (each: Each, act: string) => Promise<void>): Promise<void> =>
  asOneAct(async (act) => {
    const failures: unknown[] = []
    await fewAtOnce(all, AT_ONCE, async (each) => {
      if (!failures.length) await work(each, act).catch((error: unknown) => failures.push(error))
    })
    if (failures.length) throw failures[0]
  })

/** Whether all that was begun is done, or soon is. */
export const areActsDone = (): Promise<boolean> =>
  Promise.race([
    Promise.allSettled(underWay).then(() => true),
    new Promise<boolean>((resolve) => void setTimeout(() => resolve(false), UNDO_WAITS_MS)),
  ])
