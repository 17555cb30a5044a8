import { Undo2, type LucideIcon } from 'lucide-react'
import { useState, type MouseEvent, type ReactNode } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import type { CardUndo } from '../undo/use-change-card-undo.ts'

/** How many rows a card shows until the person asks for more. */
const SHOWN_ROWS = 5

type ChangeCardProps = {
  children: ReactNode
  className?: string
  heading: string
  /** The number of rows left out. `onShowMore` shows them. */
  hidden?: number
  icon: LucideIcon
  onShowMore?: () => void
  slot: string
  undo?: CardUndo
}

/** Lists what a turn changed outside the chat. */
export const ChangeCard = ({ children, className, heading, hidden = 0, icon: Icon, onShowMore, slot, undo }: ChangeCardProps) => (
  <section aria-label={heading} className={cn('overflow-clip rounded-xl bg-card text-sm shadow-sm', className)} data-slot={slot}>
    <div className="flex min-h-9 items-center gap-2 pr-1.5 pl-3">
      <Icon absoluteStrokeWidth aria-hidden className="shrink-0 text-muted-foreground" size={14} strokeWidth={1.5} />
      <h3 className="min-w-0 flex-1 py-2 font-medium">{heading}</h3>
      {undo && <UndoButton {...undo} />}
    </div>
    <ul className={cn('border-t border-border py-1 transition-opacity', undo?.undone && 'opacity-60')}>{children}</ul>
    {hidden > 0 && (
      <button
        className="w-full border-t border-border px-3 py-2 text-left text-soft-foreground transition-colors hover:bg-accent hover:text-foreground"
        onClick={onShowMore}
        type="button"
      >
        Show {hidden} more
      </button>
    )}
  </section>
)

/** Takes the focus if the button that had it was removed. */
const takeLostFocus = (element: HTMLElement | null) => {
  if (document.activeElement === document.body) element?.focus({ preventScroll: true })
}

function UndoButton({ undo, undoing, undone }: CardUndo) {
  const [isPressed, setPressed] = useState(false)
  const press = () => {
    setPressed(true)
    undo()
  }
  if (!undone) {
    return (
      // Use `aria-disabled` while it works, because a disabled button would lose the focus.
      <Button
        aria-disabled={undoing}
        className="aria-disabled:opacity-50"
        onClick={undoing ? undefined : press}
        size="xs"
        type="button"
        variant="ghost"
      >
        <Undo2 absoluteStrokeWidth size={14} strokeWidth={1.5} />
        Undo
      </Button>
    )
  }
  return (
    <span className="px-2 text-xs text-muted-foreground outline-none" ref={isPressed ? takeLostFocus : undefined} tabIndex={-1}>
      Undone
    </span>
  )
}

type ChangeRowProps = {
  /** Drawn before the name. */
  lead: ReactNode
  lines: readonly ReactNode[]
  name: ReactNode
  onOpen?: (event: MouseEvent) => void
  /** What the row names no longer exists. */
  quiet?: boolean
}

export function ChangeRow({ lead, lines, name, onOpen, quiet = false }: ChangeRowProps) {
  const content = (
    <>
      {lead}
      <span className="min-w-0 flex-1">
        <span className="block truncate">{name}</span>
        {lines.map((line, index) => (
          <span className="block truncate text-xs text-muted-foreground" key={index}>
            {line}
          </span>
        ))}
      </span>
    </>
  )
  const className = cn('flex w-full min-w-0 items-start gap-2 px-3 py-1.5 text-left', quiet && 'text-muted-foreground')
  return (
    <li>
      {onOpen ? (
        <button className={cn(className, 'transition-colors hover:bg-accent')} onClick={onOpen} type="button">
          {content}
        </button>
      ) : (
        <div className={className}>{content}</div>
      )}
    </li>
  )
}

export const RowGlyph = ({ icon: Icon }: { icon: LucideIcon }) => (
  <span aria-hidden className="grid size-5 shrink-0 place-items-center rounded-xs bg-accent text-muted-foreground">
    <Icon absoluteStrokeWidth size={12} strokeWidth={1.5} />
  </span>
)

/** The rows that a card shows now. Once the person has expanded the card, it stays expanded. */
export function useShown<Row>(rows: readonly Row[]): { shown: readonly Row[]; hidden: number; onShowMore: () => void } {
  const [showsAll, setShowsAll] = useState(false)
  const shown = showsAll ? rows : rows.slice(0, SHOWN_ROWS)
  return { shown, hidden: rows.length - shown.length, onShowMore: () => setShowsAll(true) }
}
