import { Check } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { errorReport, type ReportRequest } from '../../common/problem-reports/requests.ts'
import { sendAutomatically } from '../../common/problem-reports/automatic.ts'
import type { ReportErrorProps } from '../../common/errors/report-error.ts'
import { StandaloneReportDialog } from './report-dialog.tsx'
import { useLivePreferences } from '../../common/base/use-choice.ts'
import { Button, type ButtonProps } from '../../kit/ui/button.tsx'

type SendReportButtonProps = Pick<ButtonProps, 'size'> & {
  /** Creates the request for the report dialog. It receives a function to call once the report has been sent. */
  request: (onSent: () => void) => ReportRequest
  onSent?: () => void
  /** Set if the report was already sent in another way. */
  sent?: boolean
}

/**
 * Offers to send a report, once. It has its own dialog, because the button is also used where the window's dialogs aren't rendered, or in a
 * dialog that they would close.
 */
export function SendReportButton({ onSent, request, sent = false, size }: SendReportButtonProps) {
  const [asked, setAsked] = useState<ReportRequest | null>(null)
  const [hasSent, setHasSent] = useState(false)
  const isSent = sent || hasSent
  const open = () =>
    setAsked(
      request(() => {
        setHasSent(true)
        onSent?.()
      }),
    )
  return (
    <>
      {/* Stays the same element after the report is sent, so that it keeps the focus. */}
      <Button
        aria-disabled={isSent || undefined}
        onClick={isSent ? undefined : open}
        size={size}
        type="button"
        variant={isSent ? 'ghost' : 'outline'}
      >
        {isSent && <Check className="text-success-ink" size={16} />}
        {isSent ? 'Report sent' : 'Send a report'}
      </Button>
      <StandaloneReportDialog onClose={() => setAsked(null)} request={asked} />
    </>
  )
}

/** The report button on error cards. If the person has agreed to it, reports are sent automatically. */
export function ReportErrorButton({ error, sample = false, surface }: Omit<ReportErrorProps, 'sample'> & { sample?: boolean }) {
  const [hasGone, setHasGone] = useState(false)
  useSendAutomatically({ enabled: !sample, error, onSent: () => setHasGone(true), surface })
  return <SendReportButton request={(onSent) => errorReport({ error, onSent, surface })} sent={hasGone} />
}

type AutomaticSending = { enabled: boolean; error: unknown; onSent: () => void; surface: string }

/** Sends each error once, if the person has agreed to automatic reports. */
function useSendAutomatically({ enabled, error, onSent, surface }: AutomaticSending): void {
  const isWanted = useLivePreferences()?.sendErrorReportsAutomatically === true
  const noteSent = useEffectEvent(onSent)
  useEffect(() => {
    if (!enabled || !isWanted) return
    void sendAutomatically(error, surface).then((hasSent) => hasSent && noteSent())
  }, [enabled, error, isWanted, surface])
}
