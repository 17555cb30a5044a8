import { getDefaultStore } from 'jotai'
import { ostrelModalAtom } from '../modals/ostrel-modal.ts'
import { takeUpFeedback } from './draft.ts'
import type { ReportRequest } from './requests.ts'

/** The request for the window's report dialog, while it is open. */
export const reportDialogAtom = ostrelModalAtom<ReportRequest>()

/** Opens the report dialog from anywhere in the window. Continues feedback that the person has already started. */
export const openReportDialog = (request: ReportRequest): void =>
  getDefaultStore().set(reportDialogAtom, request.kind === 'feedback' ? takeUpFeedback(request) : request)
