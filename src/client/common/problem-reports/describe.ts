import type { DescribedProblem } from '../../../shared/problem-reports/reports.ts'
import { rpcClient } from '../base/rpc/client.ts'
import { captureOnce } from '../base/capture.ts'
import type { ProblemRequest } from './requests.ts'

/** Returns the content of a report. Records the error first, if that hasn't happened yet, so that the report can refer to it. */
export async function describeReport(request: ProblemRequest): Promise<DescribedProblem> {
  const { condition, details, events = [], fingerprint, surface } = request
  if (details !== undefined) return { details, events, fingerprint }
  const captured = 'error' in request ? await captureOnce(request.error, { mechanism: 'report' }) : null
  return rpcClient.problems.describe.call({ condition, exception: captured?.fingerprint, surface })
}

/** Converts a request to a report in the main process's format. */
export const problemReportOf = ({ kind, reportTitle, surface }: ProblemRequest, described: DescribedProblem, note = '') => ({
  automatic: false,
  ...described,
  kind,
  ...(note.trim() && { note: note.trim() }),
  surface,
  title: reportTitle,
})
