/*
 * Draws the bell, its list and the layer for its toasts, from two live queries: notices and
 * problems of earlier runs. The notices also feed the toast hook, which shares one action handler
 * with the list, so a button does the same in either place. Opening the list dismisses the
 * notices' toasts, and closing it marks things as seen: notices in the main process, problems only
 * in this component's state. Whatever closes the list must therefore go through onOpenChange, not
 * setOpen.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { Bell } from 'lucide-react'
import { useCallback, useState } from 'react'
import type { ListedNotice } from '../../../../main/notices/notice.ts'
import type { PendingProblem } from '../../../shared/problem-reports/reports.ts'
import { openSettings } from '../../common/modals/settings-modal.ts'
import { cn } from '../../kit/tools/cn.ts'
import { liveOptions, rpcClient } from '../../common/base/rpc/client.ts'
import { late } from '../../kit/ui/late.tsx'
import { Button } from '../../kit/ui/button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/ui/popover.tsx'
import { Toaster, toast } from '../../kit/ui/toast/index.ts'
import { useWindow } from '../../common/tabs/context.ts'
import { useRefusingDiskNotice } from './refusing-disk-notice.tsx'
import { BELL_TOASTER, useToastLoudNotices } from './loud-notices.tsx'
import { BellRow, formatWhen, handKeyboardOn, noticeLook } from './notice-row.tsx'
import { placeTheRest } from './place-the-rest.ts'
import { UnsavedFiles } from './unsaved-files.tsx'

const ProblemItems = late(async () => (await import('./problem-items.tsx')).ProblemItems)

/**
 * Constants instead of a literal [] in the component: the toast effect depends on the list, and a
 * new array in each render would run it each time while there is no data.
 */
const NONE: ListedNotice[] = []
const NO_PROBLEMS: PendingProblem[] = []

/** The list of notices from the app and its makers. The bell is shown only while there are any. */
export function NotificationsBell() {
  const { data: notices = NONE } = useQuery(liveOptions(rpcClient.notices.live.list)())
  const { data: problems = NO_PROBLEMS } = useQuery(liveOptions(rpcClient.problems.live.pending)())
  const [isOpen, setOpen] = useState(false)
  /** The problems that the person has already seen in this window's list. */
  const [seenProblems, setSeenProblems] = useState(NO_PROBLEMS)
  const act = useNoticeAction()
  useToastLoudNotices(notices, act)
  useRefusingDiskNotice()
  const unseen = notices.filter(({ seen }) => !seen)
  // With 2 unseen notices and 3 problems, one of which is in seenProblems, this is 2 + 2 = 4, and
  // the button's label says “Notifications, 4 new”.
  const news = unseen.length + problems.filter((problem) => !seenProblems.some((seen) => isSame(seen, problem))).length
  const isUrgent = notices.some(({ severity }) => severity === 'critical')

  const onOpenChange = (next: boolean) => {
    setOpen(next)
    // Dismiss their toasts, because the list shows the same.
    if (next) for (const { id } of notices) toast.dismiss(id)
    // Mark them as seen when the list closes, so that they stay highlighted while it is first open.
    if (!next) setSeenProblems(problems)
    // Sends only the ids that were unseen, and nothing if there are none. After a failed call they
    // simply stay unseen, and the next close sends them again.
    if (!next && unseen.length) rpcClient.notices.markSeen.call({ ids: unseen.map(({ id }) => id) }).catch(() => {})
  }
  return (
    <>
      <UnsavedFiles />
      {(notices.length > 0 || problems.length > 0 || isOpen) && (
        <Popover onOpenChange={onOpenChange} open={isOpen}>
          <PopoverTrigger asChild>
            <Button
              aria-label={news ? `Notifications, ${news} new` : 'Notifications'}
              className="relative [app-region:no-drag]"
              size="icon"
              type="button"
              variant="ghost-toolbar"
            >
              <Bell />
              {(isUrgent || news > 0) && (
                <span className={cn('absolute top-1 right-1 size-1.75 rounded-full', isUrgent ? 'bg-destructive' : 'bg-presence')} />
              )}
            </Button>
          </PopoverTrigger>
          <PopoverContent
            align="end"
            aria-label="Notifications"
            className="w-90 divide-y divide-border overflow-y-auto p-0"
            maxHeight="28rem"
          >
            {problems.length > 0 && <ProblemItems onReport={() => onOpenChange(false)} problems={problems} />}
            {notices.map((notice) => (
              <NoticeItem
                key={notice.id}
                notice={notice}
                onAction={() => {
                  // Closes the list first, which also marks the notices as seen, and then acts, so
                  // the popover isn't left open over what the action opens.
                  onOpenChange(false)
                  act(notice)
                }}
              />
            ))}
            {!problems.length && !notices.length && <p className="p-4 text-center text-muted-foreground">Nothing new</p>}
          </PopoverContent>
        </Popover>
      )}
      <Toaster corner="top-right" id={BELL_TOASTER} />
    </>
  )
}

/**
 * A problem that happens again keeps its fingerprint but gets another lastAt, so it counts as new
 * although the earlier occurrence was seen.
 */
const isSame = (one: PendingProblem, other: PendingProblem) => one.fingerprint === other.fingerprint && one.lastAt === other.lastAt

/** Returns a function that does what a notice's button offers. */
function useNoticeAction() {
  const { openPage, openScreen } = useWindow()
  // Keeps its identity between renders, because the toast effect has it as a dependency.
  return useCallback(
    ({ action, id }: ListedNotice) => {
      if (!action) return
      // The kinds of action are told apart by which property they have. Settings come last, as
      // what remains: with a setting they open at that row, without one at the page.
      if ('place' in action) void placeTheRest(action.place, id)
      else if ('url' in action) openPage(action.url)
      else if ('href' in action) openScreen(action.href)
      else if (action.setting) openSettings({ kind: 'row', mark: action.setting, tab: action.settings })
      else openSettings({ kind: 'page', tab: action.settings })
    },
    [openPage, openScreen],
  )
}

function NoticeItem({ notice, onAction }: { notice: ListedNotice; onAction: () => void }) {
  const { action, body, id, publishedAt, seen, title } = notice
  const dismissing = useMutation(
    rpcClient.notices.dismiss.mutationOptions({ onError: (cause) => toast.error('Couldn’t dismiss the notice', { cause }) }),
  )
  // The ref callback returns a function, which React runs as the cleanup when the row goes away.
  // That is when the focus moves on to a neighbour. The row itself goes only when the live list no
  // longer has the notice.
  return (
    <div ref={handKeyboardOn}>
      <BellRow
        {...noticeLook(notice)}
        action={action && { label: action.label, run: onAction }}
        body={body}
        close={{ isBusy: dismissing.isPending, label: `Dismiss “${title}”`, run: () => dismissing.mutate({ id }) }}
        isUnseen={!seen}
        title={title}
        when={formatWhen(Date.parse(publishedAt))}
      />
    </div>
  )
}
