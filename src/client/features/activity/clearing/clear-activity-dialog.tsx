/*
 * Asks what to clear and for which period, shows how much that is, and clears it. The outer
 * component ties the content to the opening and closing of the dialog, and the inner one holds the
 * choices. A change of range asks for new counts; clearing sends the choices, has the counts read
 * again and hands the message back to `ClearingPanel`.
 */
import { isDefinedError } from '@orpc/client'
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { useDeferredModalState } from '../../../kit/hooks/use-deferred-modal-state.ts'
import { counted } from '../../../kit/tools/counted.ts'
import { startOfRange, type TimeRangeId } from '../../../kit/tools/time-ranges.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { BoxRow, ClearingPanel } from '../../../kit/ui/clearing-panel.tsx'
import { Dialog } from '../../../kit/ui/dialog.tsx'
import { activityClearedMessage } from './activity-cleared-message.ts'

type ClearActivityDialogProps = { onCleared?: () => void; onOpenChange: (isOpen: boolean) => void; open: boolean }

/** Clears the log of what the person did, of requests to models, or both, for a chosen period. */
export function ClearActivityDialog({ onCleared, onOpenChange, open }: ClearActivityDialogProps) {
  // The content can outlast `open` while the dialog closes, until `onExitComplete`. A new
  // `openKey` mounts it afresh, with the range, the boxes and the opening time reset.
  const { content, onExitComplete, openKey } = useDeferredModalState(open || null)
  return (
    <Dialog onOpenChange={onOpenChange} open={open}>
      {content && (
        <ClearActivityContent close={() => onOpenChange(false)} key={openKey} onCleared={onCleared} onExitComplete={onExitComplete} />
      )}
    </Dialog>
  )
}

/**
 * A range without a start leaves `since` out, which sets no lower limit.
 */
const sinceOf = (range: TimeRangeId, now: number) => {
  const since = startOfRange(range, now)
  return since === undefined ? {} : { since }
}

type ClearActivityContentProps = { close: () => void; onCleared: (() => void) | undefined; onExitComplete: () => void }

function ClearActivityContent({ close, onCleared, onExitComplete }: ClearActivityContentProps) {
  const client = useQueryClient()
  // Kept for as long as the content is mounted. The time is part of the query's input, so taking
  // it on each render would make a new query each time.
  const [openedAt] = useState(() => Date.now())
  const [range, setRange] = useState<TimeRangeId>('hour')
  const [chosen, setChosen] = useState({ actions: true, requests: false })
  const choose = (what: keyof typeof chosen) => (isChosen: boolean) => setChosen((before) => ({ ...before, [what]: isChosen }))
  // With a `gcTime` of 0, old counts aren't kept for the next opening. Until an answer is there,
  // `counts` is undefined and the boxes have no detail.
  const { data: counts } = useQuery(rpcClient.activity.counts.queryOptions({ gcTime: 0, input: sinceOf(range, openedAt) }))

  async function clear() {
    try {
      await rpcClient.activity.clear.call({ ...chosen, ...sinceOf(range, Date.now()) })
    } finally {
      // Clearing may have failed halfway, so the counts are read again either way.
      await client.invalidateQueries({ queryKey: rpcClient.activity.counts.key() })
    }
    // Reached only on success. After a failure the `finally` block still runs, but the error goes
    // on to the panel and the details stay open.
    onCleared?.()
    return activityClearedMessage({ ...chosen, range })
  }

  // Only errors that the procedure defines have their message shown as advice. With both boxes
  // empty, clearing is not possible.
  return (
    <ClearingPanel
      adviceOf={(cause) => (isDefinedError(cause) ? (cause as Error).message : undefined)}
      canClear={chosen.actions || chosen.requests}
      clear={clear}
      close={close}
      onExitComplete={onExitComplete}
      onRange={setRange}
      range={range}
      title="Clear activity"
    >
      {(isClearing) => (
        <>
          <BoxRow
            checked={chosen.actions}
            detail={counts && actionsLine(counts.actions)}
            disabled={isClearing}
            label="What you did"
            onCheckedChange={choose('actions')}
          />
          <BoxRow
            checked={chosen.requests}
            detail={
              counts && (counts.requests ? `${counted(counts.requests, 'request')} made on this computer` : 'None in this time range')
            }
            disabled={isClearing}
            label="AI requests"
            onCheckedChange={choose('requests')}
          />
        </>
      )}
    </ClearingPanel>
  )
}

const actionsLine = (count: number) =>
  count ? `${counted(count, 'entry', 'entries')}, along with recent files and suggestions` : 'Nothing in this time range'
