import { ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import type { RowLineProps } from '../../../../common/chats/contexts.ts'

/** The line that every row of work is drawn as. A thread connects its mark to the next row of the same piece of work. */
export function RowLine(props: RowLineProps) {
  const { children, detail, goesOn = false, isLive = false, isOpen = false, label, mark, onClick, places, right, rowId } = props
  const words = (
    <>
      <span className="grid size-5 shrink-0 place-items-center">{mark}</span>
      <span className="min-w-0">
        <span className="flex min-w-0 items-center gap-2">
          <span className={cn('min-w-0 truncate', isLive && 'font-medium')}>{label}</span>
          {places}
          {onClick && (
            <ChevronRight
              absoluteStrokeWidth
              aria-hidden
              className={cn(
                '-ml-0.5 shrink-0 text-muted-foreground opacity-0 transition-[opacity,rotate] group-hover/line:opacity-100 group-focus-visible/line:opacity-100',
                isOpen && 'rotate-90 opacity-100',
              )}
              size={14}
              strokeWidth={1.5}
            />
          )}
        </span>
        {detail !== undefined && <span className="block text-xs font-normal text-muted-foreground tabular-nums">{detail}</span>}
      </span>
      {right !== undefined && (
        <span className="ml-auto flex shrink-0 items-center text-xs text-muted-foreground tabular-nums">{right}</span>
      )}
    </>
  )
  const line = cn(
    'group/line relative flex min-h-7 w-full min-w-0 gap-2 rounded-sm text-left text-sm select-none',
    detail === undefined ? 'items-center' : 'items-start py-1',
    isLive ? 'text-foreground' : 'text-soft-foreground',
    onClick && 'transition-colors hover:text-foreground',
    !goesOn && isOpen && THREAD_TO_CARD_CLASS_NAME,
  )
  return (
    <div
      className={cn('group/row relative min-w-0', goesOn && THREAD_CLASS_NAME)}
      data-live={isLive || undefined}
      data-open={isOpen || undefined}
      data-row-id={rowId}
      data-slot="row-line"
    >
      {onClick ? (
        <button aria-expanded={isOpen} className={line} onClick={onClick} type="button">
          {words}
        </button>
      ) : (
        <div className={line}>{words}</div>
      )}
      {isOpen && children !== undefined && <Opened>{children}</Opened>}
    </div>
  )
}

/** Runs past the text of an opened step, and behind its card. */
const THREAD_CLASS_NAME =
  'before:absolute before:top-[25px] before:-bottom-[5px] before:left-[9.5px] before:w-px before:bg-input before:opacity-55'
/** The last row's thread leads only to the card that the row has opened. */
const THREAD_TO_CARD_CLASS_NAME = [
  'after:absolute after:top-[25px] after:-bottom-[5px] after:left-[9.5px] after:hidden after:w-px after:bg-input after:opacity-55',
  'group-has-[>[data-slot=row-opened]>[data-slot=tool-card]:first-child]/row:after:block',
].join(' ')

/** Text is aligned with the label. A card takes the whole width. */
const Opened = ({ children }: { children: ReactNode }) => (
  <div className="py-1 transition-opacity duration-(--time-quick) *:data-step-words:pl-7 starting:opacity-0" data-slot="row-opened">
    {children}
  </div>
)

/** The rows of one piece of work. */
export const RowThread = ({ children, className }: { children?: ReactNode; className?: string }) => (
  <div className={cn('flex min-w-0 flex-col gap-0.5', className)}>{children}</div>
)

/** The dot between text and a clock. A typed one would sit lower than the digits beside it. */
export const MidDot = () => <span aria-hidden className="mr-1 inline-block size-0.5 shrink-0 rounded-full bg-current align-middle" />
