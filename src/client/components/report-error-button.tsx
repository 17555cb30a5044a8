import { Check } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { errorReport, type ReportRequest } from '../lib/problem-reports/requests.ts'
import { sendAutomatically } from '../lib/problem-reports/automatic.ts'
import type { ReportErrorProps } from './error-cards/report-error.ts'
import { StandaloneReportDialog } from './ostrel-modals/report/report-dialog.tsx'
import { useLivePreferences } from './settings/use-choice.ts'
import { Button, type ButtonProps } from './ui/button.tsx'

type SendReportButtonProps = Pick<ButtonProps, 'size'> & {
  /** Makes the request that a press opens; it is given what to call once the report has gone. */
  request: (onSent: () => void) => ReportRequest
  onSent?: () => void
  /** It went in another way. */
  sent?: boolean
}

/**
 * Offers to tell the makers, once. Its dialog is its own: the button also stands where the window's modals are not drawn, or in one that
 * theirs would close.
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
      {/* It stays the same element, so that the keyboard stays with it. */}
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

/** The button of cards that show an error. Where the person has chosen so, the report goes by itself. */
export function ReportErrorButton({ error, sample = false, surface }: Omit<ReportErrorProps, 'sample'> & { sample?: boolean }) {
  const [hasGone, setHasGone] = useState(false)
  useSendAutomatically({ enabled: !sample, error, onSent: () => setHasGone(true), surface })
  return <SendReportButton request={(onSent) => errorReport({ error, onSent, surface })} sent={hasGone} />
}

type AutomaticSending = { enabled: boolean; error: unknown; onSent: () => void; surface: string }

/** Sends each error once while the person wants errors to be sent. */
function useSendAutomatically({ enabled, error, onSent, surface }: AutomaticSending): void {
  const isWanted = useLivePreferences()?.sendErrorReportsAutomatically === true
  const noteSent = useEffectEvent(onSent)
  useEffect(() => {
    if (!enabled || !isWanted) return
    void sendAutomatically(error, surface).then((hasSent) => hasSent && noteSent())
  }, [enabled, error, isWanted, surface])
}
