import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'

/** How long an undo waits for actions that are still running. */
const UNDO_WAITS_MS = 1000

const underWay = new Set<Promise<unknown>>()

/** The main process can't do anything else while it takes in this many calls. */
const SENT_AT_ONCE = 50

/**
 * Makes a call for each of many things without waiting for the answers before. The main process decides how many it works on, and does them
 * all even if this window is loaded anew or closes meanwhile. The app waits for them before it ends, as long as it can.
 */
export async function handOver<Each>(all: readonly Each[], call: (each: Each) => Promise<void>): Promise<void> {
  const sending = async () => {
    const calls: Promise<void>[] = []
    for (const each of all) {
      calls.push(call(each))
      // Any answer tells that the calls before it have arrived. Without a connection, they fail by themselves.
      if (calls.length % SENT_AT_ONCE === 0) await rpcClient.files.undoProgress.call().catch(() => null)
    }
    await Promise.all(calls)
  }
  const sent = sending()
  const letLeave = api?.onLeaving(() => sent)
  try {
    await sent
  } finally {
    letLeave?.()
  }
}

type Failure<Each> = { each: Each; error: unknown }

/**
 * Does the same to each of many things as one action, and returns those that failed. A single undo reverts all of them, even while only some
 * are done.
 */
export async function eachInOneAct<Each>(all: readonly Each[], work: (each: Each, act: string) => Promise<void>): Promise<Failure<Each>[]> {
  const act = crypto.randomUUID()
  const failures: Failure<Each>[] = []
  const acting = handOver(all, (each) => work(each, act).catch((error: unknown) => void failures.push({ each, error })))
  underWay.add(acting)
  try {
    await acting
  } finally {
    underWay.delete(acting)
  }
  return failures
}

/** Whether all running actions are done, or finish soon. */
export const areActsDone = (): Promise<boolean> =>
  withinTimeout(
    Promise.allSettled(underWay).then(() => true),
    UNDO_WAITS_MS,
    () => false,
  )
