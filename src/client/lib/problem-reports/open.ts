import { getDefaultStore } from 'jotai'
import { ostrelModalAtom } from '../../atoms/ostrel-modal.ts'
import { takeUpFeedback } from './draft.ts'
import type { ReportRequest } from './requests.ts'

/** What the window's report dialog asks for, while it is open. */
export const reportDialogAtom = ostrelModalAtom<ReportRequest>()

/** Opens the report dialog, from anywhere in the window. Feedback that the person has begun is gone on with. */
export const openReportDialog = (request: ReportRequest): void =>
  getDefaultStore().set(reportDialogAtom, request.kind === 'feedback' ? takeUpFeedback(request) : request)
