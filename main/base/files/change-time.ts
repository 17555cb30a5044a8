import type { Stats } from 'node:fs'

/** How far the system's clock for files can be behind. */
export const CLOCK_MS = 10

/**
 * When something was last changed, to compare with later. So soon after a change, another one can get the same time on most systems, and a
 * program could hide it that way. Then this is NaN, which equals nothing.
 */
export const changeTimeOf = ({ ctimeMs }: Stats): number => (Date.now() - ctimeMs > CLOCK_MS ? ctimeMs : NaN)

let recentChanges = 0

/** The same for several files, as a text that equals only that of files which are all unchanged. */
export const stampOf = (files: readonly (Stats | undefined)[]): string =>
  files
    .map((stats) => {
      const changedAt = stats && changeTimeOf(stats)
      return stats && `${stats.ino}:${Number.isNaN(changedAt) ? `recent ${++recentChanges}` : changedAt}`
    })
    .join()
