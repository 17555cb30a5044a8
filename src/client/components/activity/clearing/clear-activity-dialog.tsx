/*
 * Lets the person pick a time range and which of two kinds of activity to clear, showing how much
 * of each there is. The outer component holds only the dialog; the choices, progress and failure
 * live in the content, which is keyed so that a new key starts them afresh. Clearing closes the
 * dialog when it succeeds and leaves it open with the reason when it fails, and the activity is
 * read again either way.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { useDeferredModalState } from '../../../hooks/use-deferred-modal-state.ts'
import { startOfRange, type TimeRangeId } from '../../../lib/time-ranges.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { TimeRangeRow } from '../../clearing/time-range-row.tsx'
import { BucketRow as BoxRow } from '../../ostrel-modals/clear-browsing-data-modal/clear-browsing-data-modal.tsx'
import { Button } from '../../ui/button.tsx'
import { Dialog, DialogClose, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialog.tsx'
import { Spinner } from '../../ui/spinner.tsx'
import { recordShown, toast, toastServices } from '../../ui/toast/index.ts'
import { counted } from '../counted.ts'
import { readActivityAnew } from '../logs.ts'
import { activityClearedMessage } from './activity-cleared-message.ts'

type ClearActivityDialogProps = { onCleared?: () => void; onOpenChange: (isOpen: boolean) => void; open: boolean }

/** Takes away what the person did, the requests to models, or both, for a time. */
export function ClearActivityDialog({ onCleared, onOpenChange, open }: ClearActivityDialogProps) {
  // The content is drawn from this deferred value, not from `open`, and the hook is told through
  // `onExitComplete` when the closing is over.
  const { content, onExitComplete, openKey } = useDeferredModalState(open || null)
  return (
    <Dialog onOpenChange={onOpenChange} open={open}>
      {content && (
        <ClearActivityContent close={() => onOpenChange(false)} key={openKey} onCleared={onCleared} onExitComplete={onExitComplete} />
      )}
    </Dialog>
  )
}

const FAILED = 'Couldn’t clear everything.'
/**
 * A range without a start leaves `since` out altogether, so the request sets no lower limit in
 * time. The counts and the clearing share this, each with its own `now`.
 */
const sinceOf = (range: TimeRangeId, now: number) => {
  const since = startOfRange(range, now)
  return since === undefined ? {} : { since }
}

type ClearActivityContentProps = { close: () => void; onCleared: (() => void) | undefined; onExitComplete: () => void }

function ClearActivityContent({ close, onCleared, onExitComplete }: ClearActivityContentProps) {
  const client = useQueryClient()
  // Fixed once for the life of the content. The start of the range is part of the query's key, so
  // a fresh time on each render would ask for the counts again and again.
  const [openedAt] = useState(() => Date.now())
  const [range, setRange] = useState<TimeRangeId>('hour')
  const [chosen, setChosen] = useState({ actions: true, requests: false })
  const [isClearing, setClearing] = useState(false)
  const [failure, setFailure] = useState<string>()
  const choose = (what: keyof typeof chosen) => (isChosen: boolean) => setChosen((before) => ({ ...before, [what]: isChosen }))
  const canClear = !isClearing && (chosen.actions || chosen.requests)
  // With a `gcTime` of 0, counts are dropped as soon as nothing uses them, so old numbers don't
  // turn up later. Until they arrive, the rows show no detail.
  const { data: counts } = useQuery(rpcClient.activity.counts.queryOptions({ gcTime: 0, input: sinceOf(range, openedAt) }))

  // Expects `canClear` to have been checked by the caller, since it starts a request without
  // looking at the choices.
  async function clear() {
    setClearing(true)
    setFailure(undefined)
    try {
      // Reckons the range from the moment of the click, not from `openedAt`, so time spent in the
      // open dialog shifts its start.
      await rpcClient.activity.clear.call({ ...chosen, ...sinceOf(range, Date.now()) })
      toast(activityClearedMessage({ ...chosen, range }))
      onCleared?.()
      close()
    } catch (cause) {
      toastServices().logger.error(FAILED, cause)
      const advice = cause instanceof Error && cause.message ? cause.message : 'Some of it may still be there.'
      recordShown(FAILED, advice)
      setFailure(advice)
      // Only a failure makes the button usable again. After a success it stays off while the
      // dialog closes, so a second click can't clear twice.
      setClearing(false)
    }
    // Outside the `try` because a failed call may still have removed something, and the lists
    // should show what is left.
    await readActivityAnew(client)
  }

  // The Clear button uses `aria-disabled` instead of `disabled`, which keeps it focusable while it
  // works. It therefore still gets clicks, and its handler has to check `canClear` itself.
  return (
    <DialogContent aria-describedby={undefined} onExitComplete={onExitComplete}>
      <DialogHeader>
        <DialogTitle>Clear activity</DialogTitle>
      </DialogHeader>
      <div className="grid gap-4">
        <TimeRangeRow disabled={isClearing} onChange={setRange} range={range} />
        <div className="grid gap-3">
          <BoxRow
            checked={chosen.actions}
            detail={
              counts &&
              (counts.actions
                ? `${counted(counts.actions, 'entry', 'entries')}, also in recent files and suggestions`
                : 'Nothing from this time')
            }
            disabled={isClearing}
            label="What you did"
            onCheckedChange={choose('actions')}
          />
          <BoxRow
            checked={chosen.requests}
            detail={counts && (counts.requests ? `${counted(counts.requests, 'request')} made on this computer` : 'None from this time')}
            disabled={isClearing}
            label="AI requests"
            onCheckedChange={choose('requests')}
          />
        </div>
      </div>
      {failure !== undefined && (
        <p className="text-destructive-ink" role="alert">
          {FAILED} {failure}
        </p>
      )}
      <DialogFooter>
        <DialogClose asChild>
          <Button type="button" variant="outline">
            Cancel
          </Button>
        </DialogClose>
        <Button
          aria-disabled={!canClear}
          className="aria-disabled:cursor-not-allowed aria-disabled:opacity-50"
          onClick={() => canClear && void clear()}
          type="button"
          variant="destructive"
        >
          {isClearing && <Spinner delay={0} />}
          {failure === undefined ? 'Clear' : 'Try again'}
        </Button>
      </DialogFooter>
    </DialogContent>
  )
}
