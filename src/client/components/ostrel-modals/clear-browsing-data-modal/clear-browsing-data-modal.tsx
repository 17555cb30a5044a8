/*
 * Asks what to clear and from how far back, shows how much there is, and clears it over rpc. The
 * outer component ties the dialog to an atom, and the inner one holds the choices for a single
 * opening. Two queries fill the second line of each row, while the clearing itself works from the
 * ticks and the range alone. Success ends in a toast and a closed dialog, and failure keeps the
 * dialog open for another try.
 */
import { useQuery } from '@tanstack/react-query'
import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import { useAtom } from 'jotai'
import { useId, useState } from 'react'
import { clearBrowsingDataModalAtom } from '../../../atoms/clear-browsing-data-modal.ts'
import { useDeferredModalState } from '../../../hooks/use-deferred-modal-state.ts'
import { useModalBack } from '../../../hooks/use-hold-window.ts'
import { formatNumber } from '../../../lib/format-number.ts'
import { startOfRange, type TimeRangeId } from '../../../lib/time-ranges.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { TimeRangeRow } from '../../clearing/time-range-row.tsx'
import { Button } from '../../ui/button.tsx'
import { Checkbox } from '../../ui/checkbox.tsx'
import { Dialog, DialogClose, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialog.tsx'
import { Spinner } from '../../ui/spinner.tsx'
import { recordShown, toast, toastServices } from '../../ui/toast/index.ts'
import { clearedMessage } from './cleared-message.ts'

/** Takes away what the built-in browser keeps, from anywhere in the window (`openClearBrowsingData`). */
export function ClearBrowsingDataModal() {
  const [slot, setSlot] = useAtom(clearBrowsingDataModalAtom)
  // Whether the dialog is open comes from `slot`, but what it draws comes from `content`, whose
  // end is tied to `onExitComplete`. A new `openKey` mounts the content afresh, so ticks, range
  // and opening time start over.
  const { content, onExitComplete, openKey } = useDeferredModalState(slot)
  const close = () => setSlot(null)
  useModalBack(close, slot !== null)
  return (
    <Dialog onOpenChange={(isOpen) => !isOpen && close()} open={slot !== null}>
      {content && <ClearBrowsingDataContent close={close} key={openKey} onExitComplete={onExitComplete} />}
    </Dialog>
  )
}

const FAILED = 'Couldn’t clear everything.'
const FAILED_ADVICE = 'Some of it may still be there.'

/**
 * Goes from 'asking' to 'clearing', then either closes or turns to 'failed', from where the button
 * leads to 'clearing' again. The rows are disabled only while it clears.
 */
function ClearBrowsingDataContent({ close, onExitComplete }: { close: () => void; onExitComplete: () => void }) {
  // Fixed for as long as the content is mounted. With the current time instead, each render could
  // give the history query a new `since`, and so a new key and another request.
  const [openedAt] = useState(() => Date.now())
  const [range, setRange] = useState<TimeRangeId>('hour')
  const [chosen, setChosen] = useState({ history: true, siteData: false, cache: false })
  const [state, setState] = useState<'asking' | 'clearing' | 'failed'>('asking')
  // Returns the handler for one row. It builds on the state before it, so the other two ticks are
  // kept.
  const choose = (what: keyof typeof chosen) => (isChosen: boolean) => setChosen((before) => ({ ...before, [what]: isChosen }))
  const isClearing = state === 'clearing'
  // At first only history is ticked, so this is true; unticking it leaves three times false and
  // turns it off. The button is merely `aria-disabled`, which keeps it focusable but lets clicks
  // through, so its handler has to check this as well.
  const canClear = !isClearing && Object.values(chosen).includes(true)

  const shownSince = startOfRange(range, openedAt)
  // `since` is part of the query's key, so another range is another request. Until it answers,
  // `history` is undefined and the row's second line is empty. With a `gcTime` of 0 an answer is
  // dropped once nothing uses it, and the next opening counts again.
  const { data: history } = useQuery(
    rpcClient.history.summary.queryOptions({ input: shownSince === undefined ? {} : { since: shownSince }, gcTime: 0 }),
  )
  // Takes no range, because cookies and cache are cleared whole. It isn't retried: if it fails,
  // both second lines stay empty, and the rows can still be ticked.
  const { data: sites } = useQuery(rpcClient.browsingData.amounts.queryOptions({ gcTime: 0, retry: false }))

  async function clear() {
    setState('clearing')
    const { cache, siteData } = chosen
    try {
      // Reckoned from the click, not from `openedAt`: in a dialog opened at 12:00 and confirmed at
      // 12:20, the range is counted back from 12:20.
      const since = startOfRange(range, Date.now())
      // The calls run one after the other, so if this one fails the next isn't begun. An undefined
      // start is left out of the input, as in the query above.
      if (chosen.history) await rpcClient.history.clear.call(since === undefined ? {} : { since })
      // One call takes both flags, and is skipped where both are false.
      if (siteData || cache) await rpcClient.browsingData.clear.call({ cache, siteData })
      toast(clearedMessage({ ...chosen, range }))
      close()
    } catch (cause) {
      // The dialog shows this failure itself, so there is no error toast; the log gets the cause
      // and `recordShown` the words on screen. Ticks and range stay, and another try runs every
      // ticked part again, also one that had already gone through.
      toastServices().logger.error(FAILED, cause)
      recordShown(FAILED, FAILED_ADVICE)
      setState('failed')
    }
  }

  return (
    <DialogContent aria-describedby={undefined} onExitComplete={onExitComplete}>
      <DialogHeader>
        <DialogTitle>Clear browsing data</DialogTitle>
      </DialogHeader>
      <div className="grid gap-4">
        <TimeRangeRow disabled={isClearing} onChange={setRange} range={range} />
        <div className="grid gap-3">
          <BucketRow
            checked={chosen.history}
            detail={history && visitedLine(history)}
            disabled={isClearing}
            label="Browsing history"
            onCheckedChange={choose('history')}
          />
          <BucketRow
            checked={chosen.siteData}
            detail={sites && siteDataLine(sites.cookieSites.length)}
            disabled={isClearing}
            label="Cookies and site data"
            onCheckedChange={choose('siteData')}
          />
          <BucketRow
            checked={chosen.cache}
            detail={sites && (sites.cacheBytes === undefined ? 'All of them' : `${formatBytes(sites.cacheBytes)}, all of them`)}
            disabled={isClearing}
            label="Cached files"
            onCheckedChange={choose('cache')}
          />
        </div>
      </div>
      {state === 'failed' && (
        <p className="text-destructive-ink" role="alert">
          {FAILED} {FAILED_ADVICE}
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
          {state === 'failed' ? 'Try again' : 'Clear'}
        </Button>
      </DialogFooter>
    </DialogContent>
  )
}

/**
 * Adds a bare "s" for any count but 1, so `one` must be a word with a regular plural: 1 gives "1
 * site", 0 gives "0 sites" and 3 gives "3 sites".
 */
const counted = (count: number, one: string) => `${formatNumber(count)} ${one}${count === 1 ? '' : 's'}`
/** The browser can't tell how old it is, so all of it goes. */
const siteDataLine = (sites: number) => (sites ? `Everything from ${counted(sites, 'site')}. Signs you out of most.` : 'No site has any')

/**
 * 12 pages from 3 hosts read "12 pages on 3 sites". Pages without any host read just "12 pages",
 * rather than "on 0 sites".
 */
function visitedLine({ count, hosts }: { count: number; hosts: readonly string[] }): string {
  if (!count) return 'No pages from this time'
  return hosts.length ? `${counted(count, 'page')} on ${counted(hosts.length, 'site')}` : counted(count, 'page')
}

type BucketRowProps = {
  checked: boolean
  /** How much there is, once it is known. */
  detail?: string | undefined
  disabled?: boolean
  label: string
  /**
   * Gets a plain boolean: whatever the checkbox reports other than `true` counts as unticked.
   */
  onCheckedChange: (checked: boolean) => void
}

/** One kind of what can be cleared. Its second line keeps its height, so that nothing jumps when the amount comes. */
export function BucketRow({ checked, detail = '', disabled, label, onCheckedChange }: BucketRowProps) {
  // The checkbox points at the two lines by id, so that its name is the label alone and the amount
  // is its description. The `<label>` around them would otherwise lend it both lines as a name.
  const id = useId()
  return (
    <label className="flex items-start gap-2.5 select-none">
      <Checkbox
        aria-describedby={`${id}-detail`}
        aria-labelledby={`${id}-label`}
        checked={checked}
        className="mt-0.5"
        disabled={disabled}
        onCheckedChange={(next) => onCheckedChange(next === true)}
      />
      <span className="min-w-0">
        <span className="block" id={`${id}-label`}>
          {label}
        </span>
        <span className="block min-h-4 text-xs text-muted-foreground tabular-nums" id={`${id}-detail`}>
          {detail}
        </span>
      </span>
    </label>
  )
}
