/**
 * The result of a step of the upgrades. A step never throws because of one file: whatever it couldn't do is listed and left for the next
 * launch.
 */
export type UpgradeReport = {
  /** One short sentence in the past tense for each thing done, with full paths. */
  done: string[]
  /** What wasn't upgraded, such as a path, a chat or a draft, and why. */
  left: { where: string; reason: string }[]
  /** How many parts of the step failed. */
  failed: number
}

export const emptyReport = (): UpgradeReport => ({ done: [], left: [], failed: 0 })

/** Joins several reports in order. */
export function joinedReports(...reports: readonly UpgradeReport[]): UpgradeReport {
  return {
    done: reports.flatMap(({ done }) => done),
    left: reports.flatMap(({ left }) => left),
    failed: reports.reduce((sum, { failed }) => sum + failed, 0),
  }
}
