/*
 * Shows the contents of a problem report, takes a note, and sends the report or saves it as a
 * file. The description is read once when the dialog opens, and both the details on screen and the
 * submitted report are made from that same result. Sending closes the dialog and leaves progress
 * to a toast, while saving keeps it open to show the progress and then the path of the file.
 */
import { useQuery } from '@tanstack/react-query'
import { ChevronRight } from 'lucide-react'
import { useId, useRef, useState } from 'react'
import type { DescribedProblem } from '../../../shared/problem-reports/reports.ts'
import { usePlatform } from '../../common/providers/use-platform.ts'
import { noteReported } from '../../common/problem-reports/automatic.ts'
import { describeReport, problemReportOf } from '../../common/problem-reports/describe.ts'
import type { ProblemRequest } from '../../common/problem-reports/requests.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { Button } from '../../kit/ui/button.tsx'
import { Checkbox } from '../../kit/ui/checkbox.tsx'
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '../../kit/ui/collapsible.tsx'
import { DialogBody, DialogClose, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../kit/ui/dialog.tsx'
import { Label } from '../../kit/ui/label.tsx'
import { Spinner } from '../../kit/ui/spinner.tsx'
import { Textarea } from '../../kit/ui/textarea.tsx'
import { toast } from '../../kit/ui/toast/index.ts'
import { ErrorsSection } from './review/diagnostics-review.tsx'
import { SavedReport, SavingNotes, useSaveReport } from './saved-report.tsx'

type ReportDialogContentProps = { request: ProblemRequest; onClose: () => void; onExitComplete: () => void }

/** Shows what a report contains, takes the person's comments, and sends it. If there is nobody to send it to, saves it as a file. */
export function ReportDialogContent({ onClose, onExitComplete, request }: ReportDialogContentProps) {
  // The request supplies the wording and the options, so this component needn't know what kind of
  // problem it reports.
  const { dialogTitle, focusNote = false, intro, noteLabel, offerAlwaysSend, onSent, pending } = request
  const id = useId()
  const panel = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  // Kept only in this component, so closing the dialog drops the note.
  const [note, setNote] = useState('')
  const [alwaysSend, setAlwaysSend] = useState(false)
  const { hasAccounts: canSend } = usePlatform()
  // Keyed by this dialog's own id, never stale and dropped after closing. The text that the person
  // reads therefore isn't replaced while the dialog is open, and each newly opened dialog
  // describes its problem afresh. A failure shows at once, and "Try again" starts the next
  // attempt.
  const described = useQuery({
    queryKey: ['report', id],
    queryFn: () => describeReport(request),
    gcTime: 0,
    retry: false,
    staleTime: Infinity,
  })
  const saving = useSaveReport()

  // Order matters here. The report is built from the description and note first, then saving
  // branches off, and only the sending path marks the error as reported and closes the dialog.
  function send() {
    // Needed because `aria-disabled` doesn't stop clicks. Without a description there is nothing
    // to build a report from, whether it is still loading or has failed.
    if (!described.data) return
    const report = problemReportOf(request, described.data, note)
    // Returns before `onClose`, because the saved path or a problem with saving is shown in this
    // same dialog.
    if (!canSend) return saving.save({ pending, report })
    // Not all requests carry an error, so the property is checked first. This happens when sending
    // starts and doesn't wait for its result.
    if ('error' in request) noteReported(request.error)
    // The report is already built at this point, so the toast can go on without the dialog and its
    // state.
    onClose()
    toast.work({
      running: 'Sending your report…',
      done: 'Thanks, we got your report.',
      failed: 'Couldn’t send your report',
      // `alwaysSend` is true only if the choice was offered and ticked. If it was offered but left
      // unticked the value is false, and if it wasn't offered the falsy `offerAlwaysSend` itself
      // is passed. A further run would submit the same report, since the values are captured here.
      run: () => rpcClient.problems.send.call({ alwaysSend: offerAlwaysSend && alwaysSend, pending, report }),
      onDone: onSent,
    })
  }

  // The focus starts on the panel unless the request asks for the note field, so that opening the
  // dialog doesn't put the person straight into typing. The form is shown until saving yields a
  // path.
  return (
    <DialogContent initialFocus={focusNote ? field : panel} maxWidth="32rem" onExitComplete={onExitComplete} ref={panel}>
      {saving.path === undefined ? (
        <>
          <DialogHeader className="text-left">
            <DialogTitle>{dialogTitle}</DialogTitle>
            <DialogDescription>{intro}</DialogDescription>
          </DialogHeader>
          <DialogBody className="grid content-start gap-4 text-sm">
            <div className="grid gap-1.5">
              <Label htmlFor={`${id}-note`}>{noteLabel}</Label>
              <Textarea
                id={`${id}-note`}
                onChange={({ target }) => setNote(target.value)}
                placeholder="What were you doing when it happened?"
                ref={field}
                value={note}
              />
            </div>
            <Details described={described.data} hasFailed={described.isError} onRetry={() => void described.refetch()} />
            {offerAlwaysSend && canSend && (
              <Label className="font-normal">
                <Checkbox checked={alwaysSend} onCheckedChange={(next) => setAlwaysSend(next === true)} />
                From now on, send error reports without asking
              </Label>
            )}
            <SavingNotes canSend={canSend} problem={saving.problem}>
              This version of Tesselwick doesn’t send reports itself. You can save this one as a file and send it yourself.
            </SavingNotes>
          </DialogBody>
          <DialogFooter>
            <DialogClose asChild>
              <Button type="button" variant="outline">
                {canSend ? 'Don’t send' : 'Cancel'}
              </Button>
            </DialogClose>
            <Button
              aria-disabled={!described.data || saving.isSaving}
              className="aria-disabled:cursor-not-allowed aria-disabled:opacity-50"
              onClick={send}
              type="button"
              variant="brand"
            >
              {(described.isFetching || saving.isSaving) && <Spinner />}
              {canSend ? 'Send' : 'Save as a file…'}
            </Button>
          </DialogFooter>
        </>
      ) : (
        <SavedReport path={saving.path} />
      )}
    </DialogContent>
  )
}

type DetailsProps = { described: DescribedProblem | undefined; hasFailed: boolean; onRetry: () => void }

/** The text of the report as it will be sent, and the data of the errors that go with it. */
function Details({ described, hasFailed, onRetry }: DetailsProps) {
  // Survives a failed reading, because this component stays mounted while the error is shown.
  // Details that were open are open again after a successful retry.
  const [isOpen, setOpen] = useState(false)
  // Replaces the whole section, since without a description there are no details to unfold.
  if (hasFailed)
    return (
      <div className="flex items-center justify-between gap-3" role="alert">
        <span className="text-destructive-ink">Couldn’t put the report together.</span>
        <Button onClick={onRetry} size="sm" type="button" variant="outline">
          Try again
        </Button>
      </div>
    )
  // While the description is loading, the section can already be opened. It then shows a spinner
  // in place of the text and passes an empty list of errors.
  return (
    <Collapsible className="grid min-w-0 gap-2" onOpenChange={setOpen} open={isOpen}>
      <CollapsibleTrigger className="group flex items-center gap-1 justify-self-start text-soft-foreground hover:text-foreground">
        <ChevronRight className="transition-transform duration-(--time-quick) group-data-[state=open]:rotate-90" size={14} />
        {isOpen ? 'Hide details' : 'Show details'}
      </CollapsibleTrigger>
      <CollapsibleContent className="flex min-w-0 flex-col gap-3">
        <pre
          aria-label="Details"
          className="h-56 overflow-auto rounded-md bg-muted p-3 font-mono text-xs wrap-anywhere whitespace-pre-wrap select-text"
          role="region"
          tabIndex={0}
        >
          {described?.details ?? <Spinner />}
        </pre>
        <ErrorsSection events={described?.events ?? []} title="Each error in full" />
      </CollapsibleContent>
    </Collapsible>
  )
}
