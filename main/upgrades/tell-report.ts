import type { Logger } from '@tesselwick/shared/logger.ts'
import type { UpgradeReport } from './report.ts'

export type UpgradeLog = Pick<Logger, 'info' | 'warn'>

/** Logs what a step did, and what it left for the next launch. */
export function tellReport(
  log: UpgradeLog,
  label: string,
  { done, left }: Pick<UpgradeReport, 'done' | 'left'>,
  stays = 'as it was',
): void {
  for (const line of done) log.info(`${label}: ${line}`)
  for (const { reason, where } of left) log.warn(`${label}: left ${where} ${stays}, and the next launch tries again: ${reason}`)
}
