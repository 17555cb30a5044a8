import type { Logger } from '@tesselwick/shared/logger.ts'
import type { Left, UpgradeReport } from './report.ts'

export type Telling = {
  log: Pick<Logger, 'info' | 'warn'>
  /** Collects everything that this launch leaves behind, for the person's list. */
  left: Left[]
}

/** Logs what a step did, and tells the person what it left for the next launch. */
export function tellReport({ left: all, log }: Telling, label: string, { done, left }: UpgradeReport): void {
  for (const line of done) log.info(`${label}: ${line}`)
  for (const { detail, reason, where } of left)
    log.warn(`${label}: left ${where}, and the next launch tries again: ${reason}${detail === undefined ? '' : ` (${detail})`}`)
  all.push(...left)
}
