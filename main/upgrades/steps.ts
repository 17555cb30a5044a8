import type { UpgradeFacts } from './facts.ts'
import type { UpgradeReport } from './report.ts'

/** One step that brings what an earlier version left into the form that this one reads. */
export type UpgradeStep = {
  /** What its lines in the log begin with. */
  label: string
  /** Under which name its duration is kept. */
  timing?: string
  run: (facts: UpgradeFacts) => UpgradeReport | Promise<UpgradeReport>
}
