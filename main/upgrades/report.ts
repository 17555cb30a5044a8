/** What a step of the upgrades answers. It never throws for one file: what it could not do is left for the next launch, and named. */
export type UpgradeReport = {
  /** Short sentences in the past tense, one for each thing done, with whole paths. */
  done: string[]
  /** What stayed as it was: a path, a chat or a draft, and why. */
  left: { where: string; reason: string }[]
  /** How many parts of the step failed. */
  failed: number
}

export const emptyReport = (): UpgradeReport => ({ done: [], left: [], failed: 0 })

/** Several reports as one, in their order. */
export function joinedReports(...reports: readonly UpgradeReport[]): UpgradeReport {
  return {
    done: reports.flatMap(({ done }) => done),
    left: reports.flatMap(({ left }) => left),
    failed: reports.reduce((sum, { failed }) => sum + failed, 0),
  }
}
