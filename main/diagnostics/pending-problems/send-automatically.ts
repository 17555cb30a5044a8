import type { PendingProblem, Report } from '../../../src/shared/problem-reports/reports.ts'
import { logger } from '../../base/logger.ts'
import { clearPendingProblem, listPendingProblems } from './problems-store.ts'

type AutomaticSending<People> = {
  /** Whether the person chose to send error reports automatically. */
  isOn: () => boolean
  signedInPeople: () => Promise<{ people: People; unknownAccount: boolean }>
  redactPending: (problems: readonly PendingProblem[], people: People) => PendingProblem[]
  sendReport: (report: Report) => Promise<unknown>
}

/** Sends the problems of earlier runs one by one. Any that aren't accepted wait for the next start. */
export async function sendPendingAutomatically<People>(services: AutomaticSending<People>): Promise<void> {
  const { isOn, redactPending, sendReport, signedInPeople } = services
  if (!isOn() || !listPendingProblems().length) return
  const { people, unknownAccount } = await signedInPeople()
  if (unknownAccount) return logger.info('Holding reports back until the account is known')
  // The problems were stored before it was known whose names to remove.
  for (const { details, events, fingerprint, kind, title } of redactPending(listPendingProblems(), people)) {
    try {
      await sendReport({ automatic: true, details, events, fingerprint, kind, title, surface: kind })
      clearPendingProblem(fingerprint)
    } catch (error) {
      logger.warn('Could not send a report automatically', error)
    }
  }
}
