/*
 * Lets the person choose a time range and which kinds of browsing data to clear, then clears them
 * over RPC. The outer component ties the dialog to its atom, and the inner one holds the choices
 * of a single opening and asks how much data there is. `ClearingPanel` is given `clear`, whose
 * result is the message about what was deleted. The time range applies to history alone, while
 * cookies, site data and cached files are cleared whole.
 */
import { useQuery } from '@tanstack/react-query'
import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import { useAtom } from 'jotai'
import { useState } from 'react'
import { clearBrowsingDataModalAtom } from '../../../common/modals/clear-browsing-data-modal.ts'
import { useDeferredModalState } from '../../../kit/hooks/use-deferred-modal-state.ts'
import { useModalBack } from '../../../kit/hooks/use-hold-window.ts'
import { counted } from '../../../kit/tools/counted.ts'
import { startOfRange, type TimeRangeId } from '../../../kit/tools/time-ranges.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { BoxRow as BucketRow, ClearingPanel } from '../../../kit/ui/clearing-panel.tsx'
import { Dialog } from '../../../kit/ui/dialog.tsx'
import { clearedMessage } from './cleared-message.ts'

/** The dialog that clears the built-in browser's data. Open it from anywhere in the window with `openClearBrowsingData`. */
export function ClearBrowsingDataModal() {
  const [slot, setSlot] = useAtom(clearBrowsingDataModalAtom)
  // `open` follows the atom, but the content follows this deferred state, which is told through
  // `onExitComplete` when the dialog has finished leaving. A new `openKey` remounts the content,
  // so the choices start from their defaults.
  const { content, onExitComplete, openKey } = useDeferredModalState(slot)
  const close = () => setSlot(null)
  // The second argument limits the back handling to the time when the dialog is open.
  useModalBack(close, slot !== null)
  return (
    <Dialog onOpenChange={(isOpen) => !isOpen && close()} open={slot !== null}>
      {content && <ClearBrowsingDataContent close={close} key={openKey} onExitComplete={onExitComplete} />}
    </Dialog>
  )
}

function ClearBrowsingDataContent({ close, onExitComplete }: { close: () => void; onExitComplete: () => void }) {
  // Fixed for the whole opening. The start of the range is part of the query's input, so reading
  // the clock in each render would keep changing the query's key.
  const [openedAt] = useState(() => Date.now())
  const [range, setRange] = useState<TimeRangeId>('hour')
  const [chosen, setChosen] = useState({ history: true, siteData: false, cache: false })
  // Returns a handler for one box. Spreading the earlier state keeps the other two choices.
  const choose = (what: keyof typeof chosen) => (isChosen: boolean) => setChosen((before) => ({ ...before, [what]: isChosen }))

  const shownSince = startOfRange(range, openedAt)
  // A range without a start sends no `since` at all. With `gcTime: 0` the result is dropped once
  // nothing uses it, so an old count isn't kept for the next opening.
  const { data: history } = useQuery(
    rpcClient.history.summary.queryOptions({ input: shownSince === undefined ? {} : { since: shownSince }, gcTime: 0 }),
  )
  // These amounts don't depend on the range, so changing it doesn't ask again. After a failure
  // there is no retry, and the two rows simply have no detail.
  const { data: sites } = useQuery(rpcClient.browsingData.amounts.queryOptions({ gcTime: 0, retry: false }))

  async function clear() {
    const { cache, siteData } = chosen
    // Counted from the moment of clearing, not from `openedAt`, so that time spent in the open
    // dialog doesn't stretch the range.
    const since = startOfRange(range, Date.now())
    // The calls run one after the other. If clearing the history fails, the second call isn't made
    // and no message is returned.
    if (chosen.history) await rpcClient.history.clear.call(since === undefined ? {} : { since })
    // Site data and cache share one call that carries both flags, so it is skipped only when
    // neither is chosen.
    if (siteData || cache) await rpcClient.browsingData.clear.call({ cache, siteData })
    return clearedMessage({ ...chosen, range })
  }

  // `canClear` asks for at least one ticked box, which also means that `clearedMessage` has
  // something to list. The rows' details stay empty until their query has answered.
  return (
    <ClearingPanel
      canClear={Object.values(chosen).includes(true)}
      clear={clear}
      close={close}
      onExitComplete={onExitComplete}
      onRange={setRange}
      range={range}
      title="Clear browsing data"
    >
      {(isClearing) => (
        <>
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
        </>
      )}
    </ClearingPanel>
  )
}

/** The browser can't tell the age of this data, and can't spare that of pages on this computer, so all of it is cleared. */
const siteDataLine = (sites: number) =>
  `${sites ? `Everything from ${counted(sites, 'site')}. Signs you out of most.` : 'Everything that sites have saved.'} Pages in your own files lose what they saved, too.`

/**
 * A count of 0 gets its own sentence. If there are pages but no hosts, as with a count of 5 and an
 * empty list, the part about sites is left out.
 */
function visitedLine({ count, hosts }: { count: number; hosts: readonly string[] }): string {
  if (!count) return 'No pages in this time range'
  return hosts.length ? `${counted(count, 'page')} on ${counted(hosts.length, 'site')}` : counted(count, 'page')
}
