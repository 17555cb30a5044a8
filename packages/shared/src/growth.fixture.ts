const TIMES = 16
/** Shorter times are too inaccurate to compare. */
const LEAST_MS = 4

/** Linear work stays below this factor in `growthOf`, and quadratic work exceeds it. */
export const LINEAR_GROWTH = 64

/** How long this thread has used a processor. Other work on the computer doesn't change this. */
export function workedMs(): number {
  const { system, user } = process.threadCpuUsage()
  return (system + user) / 1000
}

/**
 * How much longer a piece of work takes with an input sixteen times as long as `size`. Only counts this thread's processor time, and uses
 * the best of three runs, so that a busy computer doesn't matter. The long input is only run again if it took too long.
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
