/*
 * Decides which notices pop up as toasts under the bell, and draws them. The hook compares each
 * new list with what this window has already asked about and shown, asks the main process whether
 * it may show a notice, and draws the toast only when that is granted. A toast carries its
 * notice's id, so its buttons and the hook can dismiss it by that id alone.
 */
import { useEffect, useRef, useState, type ComponentProps } from 'react'
import type { ListedNotice } from '../../../../main/notices/notice.ts'
import { useAppZoomStyle } from '../../kit/hooks/use-app-zoom-style.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { toast } from '../../kit/ui/toast/index.ts'
import { BellRow, noticeLook, warns } from './notice-row.tsx'

/** The layer for the bell's own toasts, which appear below it. */
export const BELL_TOASTER = 'bell'

type OnNoticeAction = (notice: ListedNotice) => void

export function showNoticeToast(notice: ListedNotice, onAction: OnNoticeAction): void {
  const { action, body, id, severity, title } = notice
  toast.drawn(() => <NoticeToast notice={notice} onAction={onAction} />, {
    id,
    title,
    description: body,
    actionable: action !== undefined,
    toasterId: BELL_TOASTER,
    warning: warns(notice),
    ...(severity === 'critical' && { duration: Infinity }),
  })
}

function NoticeToast({ notice, onAction }: { notice: ListedNotice; onAction: OnNoticeAction }) {
  const { action, body, id, title } = notice
  const act = () => {
    toast.dismiss(id)
    onAction(notice)
  }
  return (
    <BellToast
      {...noticeLook(notice)}
      action={action && { label: action.label, run: act }}
      body={body}
      close={{ label: 'Close', run: () => toast.dismiss(id) }}
      title={title}
    />
  )
}

/** A notice in a box of its own, below the bell. */
export const BellToast = (row: ComponentProps<typeof BellRow>) => (
  <div className="w-89 max-w-[calc(100vw/var(--content-zoom)-2rem)] rounded-xl bg-popover shadow-float-md" style={useAppZoomStyle()}>
    <BellRow {...row} />
  </div>
)

function useWindowFocus(): boolean {
  const [isFocused, setFocused] = useState(() => document.hasFocus())
  useEffect(() => {
    const read = () => setFocused(document.hasFocus())
    addEventListener('focus', read)
    addEventListener('blur', read)
    return () => {
      removeEventListener('focus', read)
      removeEventListener('blur', read)
    }
  }, [])
  return isFocused
}

/** Shows each important notice once as a toast, in the window with the focus. The main process keeps track of what was shown. */
export function useToastLoudNotices(notices: readonly ListedNotice[], onAction: OnNoticeAction): void {
  const isFocused = useWindowFocus()
  // In a ref, because changing it must not cause a render, and an answer that arrives later has to
  // read the current list.
  const kept = useRef({ asked: new Set<string>(), latest: notices, toasted: new Set<string>() })
  useEffect(() => {
    const { asked, toasted } = kept.current
    kept.current.latest = notices
    for (const id of toasted) {
      if (notices.some((notice) => notice.id === id)) continue
      toasted.delete(id)
      toast.dismiss(id)
    }
    // Comes after the loop above, so a window without the focus still removes toasts of withdrawn
    // notices. Gaining the focus runs the effect again.
    if (!isFocused) return
    for (const { id, severity } of notices) {
      if (severity === 'info' || asked.has(id)) continue
      // Recorded before the call, so a list that changes while the answer is pending doesn't ask a
      // second time.
      asked.add(id)
      const show = (isGranted: boolean) => {
        // Looked up again, because the notice may have changed or gone while the claim was
        // pending.
        const notice = kept.current.latest.find((one) => one.id === id)
        if (!isGranted || !notice) return
        toasted.add(id)
        showNoticeToast(notice, onAction)
      }
      // An error can be ignored, because the notice is also listed behind the bell.
      rpcClient.notices.claimToast.call({ id }).then(show, () => {})
    }
  }, [isFocused, notices, onAction])
}
