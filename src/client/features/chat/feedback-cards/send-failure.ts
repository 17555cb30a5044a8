import { openReportDialog } from '../../../common/problem-reports/open.ts'
import { feedbackReport } from '../../../common/problem-reports/requests.ts'
import type { FailureReport } from '../transcript/errors/error-services.ts'

/** Opens feedback about a failed reply. Resolves once it has been sent, which may never happen. */
export const sendFailure = ({ chatId, surface, text, title }: FailureReport): Promise<boolean> =>
  new Promise((resolve) => openReportDialog(feedbackReport({ chatId, surface, writeup: { title, text }, onSent: () => resolve(true) })))
