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

/** Whether all that was begun is done, or soon is. */
export const areActsDone = (): Promise<boolean> =>
  Promise.race([
    Promise.allSettled(underWay).then(() => true),
    new Promise<boolean>((resolve) => void setTimeout(() => resolve(false), UNDO_WAITS_MS)),
  ])
