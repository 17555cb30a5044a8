const TIMES = 16
/** What is shorter than this is lost in the clock and in what the machine does beside. */
const LEAST_MS = 4

/** What work in proportion to its input stays below in `growthOf`, and work that grows with the square passes. */
export const LINEAR_GROWTH = 64

/** How long this thread has kept a processor busy: what a piece of work adds to it is the same on a busy machine. */
export function workedMs(): number {
  const { system, user } = process.threadCpuUsage()
  return (system + user) / 1000
}

/**
 * How much longer a piece of work takes for an input sixteen times as long as `size`. It counts the processor's time of this thread
 * alone, and the best of three runs, so that a busy machine changes nothing. The long input is run again only while it takes too long.
 */
export async function growthOf(work: (size: number) => unknown, size = 12_500): Promise<number> {
  const timeOf = async (length: number, enough = 0) => {
    let best = Infinity
    for (let run = 0; run < 3 && best >= enough; run++) {
      const before = workedMs()
      await work(length)
      best = Math.min(best, workedMs() - before)
    }
    return Math.max(LEAST_MS, best)
  }
  const small = await timeOf(size)
  return (await timeOf(size * TIMES, small * LINEAR_GROWTH)) / small
}
