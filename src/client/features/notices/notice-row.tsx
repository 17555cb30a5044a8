import { CircleUser, Megaphone, RefreshCw, ShieldCheck, Sparkles, TriangleAlert, X, type LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ListedNotice } from '../../../../main/notices/notice.ts'
import { cn } from '../../kit/tools/cn.ts'
import { displayLocale } from '../../kit/tools/display-locale.ts'
import { CLOCK_TIME } from '../../kit/tools/format-time.ts'
import { AIProviderIcon } from '../../common/providers/ai-provider-icon.tsx'
import { Button } from '../../kit/ui/button.tsx'

const NOTICE_ICON: Record<ListedNotice['kind'], LucideIcon> = {
  account: CircleUser,
  announcement: Megaphone,
  security: ShieldCheck,
  update: RefreshCw,
  'whats-new': Sparkles,
}

type Tone = 'neutral' | 'danger' | 'warning'
type NoticeLook = {
  icon: LucideIcon
  tone: Tone
  /** `mark` is a provider's logo that replaces the icon. `alert` adds a badge that asks for attention. */
  mark?: ReactNode
  alert?: boolean
}

/** Whether something stays wrong until the person acts. */
export const warns = ({ kind, severity }: Pick<ListedNotice, 'kind' | 'severity'>) =>
  severity === 'critical' || (kind === 'security' && severity !== 'info')
const noticeTone = (notice: ListedNotice): Tone => (notice.severity === 'critical' ? 'danger' : warns(notice) ? 'warning' : 'neutral')

const SIGN_IN_ACCOUNTS = ['chatgpt-account', 'claude-account', 'grok-account']

/** The icon and tone of a notice. For a signed-out account, the provider's logo replaces the icon. */
export function noticeLook(notice: ListedNotice): NoticeLook {
  const { action, kind, severity } = notice
  const account = kind === 'account' && action && 'setting' in action ? action.setting : undefined
  if (account && SIGN_IN_ACCOUNTS.includes(account)) {
    const mark = <AIProviderIcon className="size-4" colored type={account} />
    return { icon: NOTICE_ICON.account, mark, tone: 'neutral', alert: severity === 'critical' }
  }
  return { icon: kind === 'security' && warns(notice) ? TriangleAlert : NOTICE_ICON[kind], tone: noticeTone(notice) }
}

const DAY = new Intl.DateTimeFormat(displayLocale, { day: 'numeric', month: 'short' })

/** The time for something from today, otherwise the date. */
export function formatWhen(at: Date | number): string {
  const date = new Date(at)
  return date.toDateString() === new Date().toDateString() ? CLOCK_TIME.format(date) : DAY.format(date)
}

const TONES: Record<Tone, string> = {
  neutral: 'bg-muted text-muted-foreground',
  warning: 'bg-warning-soft text-warning-ink',
  danger: 'bg-destructive-soft text-destructive-ink',
}

type BellRowProps = NoticeLook & {
  title: string
  body: string
  /** When the notice arrived. A toast leaves this out. */
  when?: string
  action?: { label: string; run: () => void }
  close: { label: string; isBusy?: boolean; run: () => void }
  isUnseen?: boolean
}

/** The layout shared by the bell's list and its toasts. */
export const BellRow = ({ action, alert, body, close, icon: Icon, isUnseen, mark, title, tone, when }: BellRowProps) => (
  <div className={cn('flex gap-3 p-3 text-sm', close.isBusy && 'opacity-50')}>
    <span className={cn('relative grid size-8 shrink-0 place-items-center rounded-md', TONES[tone])}>
      {mark ?? <Icon size={16} />}
      {alert && <span className="absolute -top-0.5 -right-0.5 size-2 rounded-full bg-warning ring-2 ring-popover" />}
    </span>
    <div className="min-w-0 flex-1">
      <div className="flex items-start gap-2">
        <p className={cn('min-w-0 flex-1 font-medium wrap-anywhere', isUnseen && 'font-semibold')}>{title}</p>
        {when && <span className="shrink-0 text-xs text-muted-foreground tabular-nums">{when}</span>}
        <button
          aria-label={close.label}
          className="-my-0.5 grid size-5 shrink-0 place-items-center rounded-xs text-muted-foreground hover:bg-accent hover:text-foreground"
          data-dismiss
          // A disabled button would lose the focus.
          aria-disabled={close.isBusy}
          onClick={close.isBusy ? undefined : close.run}
          type="button"
        >
          <X size={12} />
        </button>
      </div>
      <p className="mt-0.5 text-pretty wrap-anywhere text-muted-foreground">{body}</p>
      {action && (
        <Button className="mt-2" onClick={action.run} size="xs" type="button" variant="outline">
          {action.label}
        </Button>
      )}
    </div>
  </div>
)

/** When a focused row is removed, moves the focus to its neighbour. */
export const handKeyboardOn = (row: HTMLElement | null) => () => {
  if (!row?.contains(document.activeElement)) return
  const neighbour = row.nextElementSibling ?? row.previousElementSibling
  neighbour?.querySelector<HTMLElement>('[data-dismiss]')?.focus()
}
