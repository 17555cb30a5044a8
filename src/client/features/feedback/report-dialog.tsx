/*
 * Shows the report dialog for a request, with one content for feedback and another for all other
 * kinds. `ReportDialog` takes its request from an atom, so that any code in the window can open
 * it, and passes it to `StandaloneReportDialog`, which does the rendering. Closing means setting
 * the request to null.
 */
import { useAtom } from 'jotai'
import { useEffect } from 'react'
import { useDeferredModalState } from '../../kit/hooks/use-deferred-modal-state.ts'
import { useModalBack } from '../../kit/hooks/use-hold-window.ts'
import { openReportDialog, reportDialogAtom } from '../../common/problem-reports/open.ts'
import { feedbackReport, type ReportRequest } from '../../common/problem-reports/requests.ts'
import { restoreUnsentFeedback } from '../../common/problem-reports/unsent.ts'
import { Dialog } from '../../kit/ui/dialog.tsx'
import { useWindowCommand } from '../../common/base/rpc/command-stream.ts'
import { FeedbackDialogContent } from './feedback-dialog-content.tsx'
import { ReportDialogContent } from './report-dialog-content.tsx'

/** The window's report dialog, opened with `openReportDialog`. */
export function ReportDialog() {
  const [request, setRequest] = useAtom(reportDialogAtom)
  useWindowCommand('reportProblem', () => openReportDialog(feedbackReport({ surface: 'menu' })))
  // Runs when the dialog's component mounts, not when a dialog opens. `void` keeps the effect from
  // returning a value, which React would take for a cleanup function.
  useEffect(() => void restoreUnsentFeedback(), [])
  return <StandaloneReportDialog onClose={() => setRequest(null)} request={request} />
}

/** The same dialog for a caller that holds the request itself. It is open while there is one. */
export function StandaloneReportDialog({ onClose, request }: { onClose: () => void; request: ReportRequest | null }) {
  // `request` decides whether the dialog is open, but `content` decides what it shows, so the two
  // can differ while it closes. A new `openKey` mounts the content afresh, without the previous
  // text.
  const { content, onExitComplete, openKey } = useDeferredModalState(request)
  useModalBack(onClose, request !== null)
  return (
    <Dialog onOpenChange={(isOpen) => !isOpen && onClose()} open={request !== null}>
      {content?.kind === 'feedback' ? (
        <FeedbackDialogContent key={openKey} onClose={onClose} onExitComplete={onExitComplete} request={content} />
      ) : (
        content && <ReportDialogContent key={openKey} onClose={onClose} onExitComplete={onExitComplete} request={content} />
      )}
    </Dialog>
  )
}
