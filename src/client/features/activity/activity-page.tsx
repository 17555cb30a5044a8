/*
 * Shows the activity screen: filter tabs and search above, the list below, and the details of the
 * open row beside it. The filter, the search and the open row come in as props and are changed
 * only through `onSearch`, so the page keeps no copy of them. Loaded parts of two logs become
 * entries in `timelineOf`, which also tells which logs it waits on; `entriesShown` then narrows
 * the entries for the list. When the list reaches its end, `readOlder` reads on in those logs, and
 * the cycle repeats.
 */
import { ArrowLeft, Info } from 'lucide-react'
import { useCallback, useDeferredValue, useMemo, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { osConventions } from '../../../shared/os-conventions.ts'
import { useLivePreferences } from '../../common/base/use-choice.ts'
import { Button } from '../../kit/ui/button.tsx'
import { Tabs, TabsList, TabsTrigger } from '../../kit/ui/tabs.tsx'
import { useRowOfScreen } from '../../common/tabs/row-slots.ts'
import { ActivityList } from './list/activity-list.tsx'
import { focusActivityRow } from './list/entry-row.tsx'
import { ClearActivityDialog } from './clearing/clear-activity-dialog.tsx'
import { OwnDetails } from './details/own-details.tsx'
import { TurnDetails } from './details/turn-details.tsx'
import { exportActivity } from './export-activity.ts'
import { entriesShown, isShow, viewOf, type Show } from './timeline/filters.ts'
import { useActivityLogs } from './timeline/logs.ts'
import { PageMenu } from './list/menus.tsx'
import { useModelName } from './requests/use-model-name.ts'
import { timelineOf, type Entry } from './timeline/timeline.ts'
import { ListFoot } from './list/list-foot.tsx'
import { SearchActivity } from './search-activity.tsx'
import { useRowMenuItems } from './list/use-row-menu-items.ts'
import { openSettings } from '../../common/modals/settings-modal.ts'

/**
 * A change names just the keys it is about. A key given as undefined takes that part out of the
 * address, which is how the details close and the filter goes back to all.
 */
export type ActivitySearch = { item?: string | undefined; q?: string | undefined; show?: Show | undefined }
type ActivityPageProps = {
  item: string | undefined
  q: string
  show: Show | undefined
  /** Changes the page's address, which holds the search, the filter and the open row. */
  onSearch: (change: ActivitySearch) => void
}

/**
 * `undefined` means no filter. The tabs need a string, so it is called 'all' there, and a value
 * that `isShow` rejects goes back into the address as undefined.
 */
const FILTERS: readonly [show: Show | undefined, label: string][] = [
  [undefined, 'All'],
  ['ai', 'AI'],
  ['pages', 'Pages'],
  ['files', 'Files'],
  ['chats', 'Chats'],
]

/** Begins the id of a request whose own record is open. An id without it names a row of the list. */
const RECORD = 'request:'
/**
 * A turn also answers to the ids of its requests, so an address that names a request finds the row
 * holding it.
 */
const isItem = (entry: Entry, id: string) =>
  entry.id === id || (entry.kind === 'turn' && entry.turn.requests.some((request) => request.id === id))

/** One list of what the person did and what models were asked, with the details of the open row beside it. */
export function ActivityPage({ item, onSearch, q, show }: ActivityPageProps) {
  const [isClearing, setClearing] = useState(false)
  const modelName = useModelName()
  const { actions, requests } = useActivityLogs()
  const view = viewOf(show)
  const { entries, waitingOn } = useMemo(
    () => timelineOf({ actions: actions.loaded, requests: requests.loaded, view }),
    [actions.loaded, requests.loaded, view],
  )
  // The text box shows `q` at once, while the list is filtered by this copy, which may lag behind.
  // Fast typing then doesn't wait for a long list to be filtered.
  const wanted = useDeferredValue(q)
  const shown = useMemo(
    () => entriesShown(entries, { modelName, q: wanted, show, words: osConventions() }),
    [entries, modelName, show, wanted],
  )
  // With `request:r42` as the item, `request` and `openId` are both r42, so the turn holding r42
  // opens at that request's record. With a plain id, `request` is undefined and `openId` is the id
  // itself.
  const request = item?.startsWith(RECORD) ? item.slice(RECORD.length) : undefined
  const openId = request ?? item
  // Looked up in `entries` and not in `shown`, so a search that hides the row leaves its details
  // open. It is undefined for an id that isn't loaded, and then no details are drawn. Choosing the
  // open entry again, or a row whose `repeats` include it, closes the details.
  const open = useMemo(() => (openId === undefined ? undefined : entries.find((entry) => isItem(entry, openId))), [entries, openId])

  const logs = { actions, requests }
  // Only the logs the timeline waits on count here. A failure in the other log neither shows in
  // the foot nor stops the reading. Empty means there is nothing older to wait for.
  const awaited = waitingOn.map((log) => logs[log])
  const failure = awaited.find((log) => log.failure)?.failure
  const isReading = awaited.some((log) => log.isReading)
  // One failed log holds back both until the person retries, and a read under way holds back the
  // next. The foot is told that reading goes on for as long as any log is awaited, so it doesn't
  // report an empty result between two reads.
  const canReadOn = awaited.length > 0 && !failure && !isReading
  // Changes whenever there is more to read. The list then asks again if its end is still in sight.
  const readOlder = useCallback(() => {
    // `shown` isn't used in here. It is a dependency so that a new result of the filter gives a
    // new function even when `canReadOn` stays true.
    if (canReadOn) for (const log of awaited) log.readOlder()
  }, [canReadOn, shown, waitingOn]) // oxlint-disable-line react/exhaustive-deps -- `awaited` is made of these

  const body = useRef<HTMLDivElement>(null)
  const closeDetails = () => {
    // Give the keyboard back to the row.
    focusActivityRow(body.current)
    // This comes after the focus has moved. Taking the details away first would remove the button
    // that may have the focus, and the browser would drop the focus to the body.
    onSearch({ item: undefined })
  }
  const menuOf = useRowMenuItems(onSearch)
  // Only an explicit false counts as off. While the preferences are undefined, the card says that
  // chats can read the activity.
  const canChatsRead = useLivePreferences()?.shareActionsWithChats !== false
  // If the screen's row offers a place at its end, the page menu is rendered there through a
  // portal. Otherwise it goes at the end of the filter bar, so there is one menu either way.
  const tail = useRowOfScreen()?.tail
  const pageMenu = <PageMenu onClear={() => setClearing(true)} onExport={exportActivity} />
  // Goes by `wanted` and not `q`, so that the text for an empty list fits the entries on show. A
  // search of nothing but spaces doesn't count.
  const isNarrowed = wanted.trim() !== '' || show !== undefined
  return (
    <div className="@container flex size-full flex-col bg-background text-sm">
      {tail && createPortal(pageMenu, tail)}
      <div className="flex min-h-(--bar-height) flex-none flex-wrap items-center gap-x-3 gap-y-1.5 border-b border-border pt-1.5 pr-2 pb-1.25 pl-4">
        <Tabs onValueChange={(value) => onSearch({ show: isShow(value) ? value : undefined })} value={show ?? 'all'}>
          <TabsList aria-label="Show" className="h-7 rounded-sm">
            {FILTERS.map(([value = 'all', label]) => (
              <TabsTrigger className="rounded-xs" key={value} value={value}>
                {label}
              </TabsTrigger>
            ))}
          </TabsList>
        </Tabs>
        <SearchActivity onSearch={(text) => onSearch({ q: text })} q={q} />
        {!tail && pageMenu}
      </div>
      <div
        className="relative flex min-h-0 flex-1"
        onKeyDown={({ currentTarget, key, target }) => {
          // Menus are rendered outside of this element, and Escape should then close only the menu.
          if (key === 'Escape' && open && currentTarget.contains(target as Node)) closeDetails()
        }}
        ref={body}
      >
        <ActivityList
          entries={shown}
          foot={
            <ListFoot
              failure={failure}
              isEmpty={!shown.length}
              isNarrowed={isNarrowed}
              isReading={awaited.length > 0}
              onRetry={() => awaited.forEach((log) => log.retry())}
            />
          }
          head={<AboutCard canChatsRead={canChatsRead} />}
          menuOf={menuOf}
          modelName={modelName}
          onEnd={readOlder}
          onOpen={(entry) =>
            onSearch({ item: open && [entry, ...(entry.repeats ?? [])].some(({ id }) => id === open.id) ? undefined : entry.id })
          }
          open={open}
        />
        {open && (
          <aside
            aria-label="Details"
            className="flex w-93 shrink-0 flex-col overflow-y-auto overscroll-contain border-l border-border bg-background pb-4 @max-[56rem]:w-80 @max-[47rem]:absolute @max-[47rem]:inset-0 @max-[47rem]:z-30 @max-[47rem]:w-full @max-[47rem]:border-l-0"
          >
            <Button
              className="m-1 hidden self-start @max-[47rem]:inline-flex"
              onClick={closeDetails}
              size="xs"
              type="button"
              variant="ghost"
            >
              <ArrowLeft size={14} />
              Back to the list
            </Button>
            {open.kind === 'action' ? (
              <OwnDetails entry={open} key={open.id} />
            ) : (
              <TurnDetails
                entry={open}
                modelName={modelName}
                onRequest={(id) => onSearch({ item: id === undefined ? open.id : `${RECORD}${id}` })}
                request={request}
              />
            )}
          </aside>
        )}
      </div>
      <ClearActivityDialog onCleared={() => onSearch({ item: undefined })} onOpenChange={setClearing} open={isClearing} />
    </div>
  )
}

/** Explains who can see the activity listed below. */
const AboutCard = ({ canChatsRead }: { canChatsRead: boolean }) => (
  <div className="flex items-center gap-2.5 rounded-xl bg-muted py-2.5 pr-2.5 pl-3 text-soft-foreground">
    <Info className="shrink-0 text-muted-foreground" size={16} />
    <p className="min-w-0 flex-1 text-pretty">
      Only you can see this history, and it stays on this computer.{' '}
      {canChatsRead ? 'Chats use it to tell which file or page you’re talking about.' : 'Chats can’t look at it right now.'}
    </p>
    <Button
      className="h-6 px-2"
      onClick={() => openSettings({ kind: 'row', mark: 'share-actions', tab: 'General' })}
      size="sm"
      type="button"
      variant="outline"
    >
      Settings
    </Button>
  </div>
)
