import type { PendingProblem } from '../../../../src/shared/problem-reports/reports.ts'
import { reportRedactor } from './known-facts.ts'
import { redactEvent } from './redact-event.ts'
import type { Person } from './report-redactor.ts'

/** Redacts problems of earlier runs, which were stored before it was known who is signed in. */
export function redactPending(problems: readonly PendingProblem[], people?: readonly Person[]): PendingProblem[] {
  const redactor = reportRedactor({ people })
  return problems.map((problem) => ({
    ...problem,
    title: redactor.text(problem.title),
    details: redactor.text(problem.details),
    ...(problem.events && { events: problem.events.map((event) => redactEvent(redactor, event)) }),
  }))
}
