/*
 * Draws a titled card around a list of rows, with a button below it while some rows are left out.
 * `useShown` cuts the list and returns `hidden` and `onShowMore` under the names the card's props
 * have, so a caller can spread them straight into it. The card counts nothing itself: it draws the
 * children it is given, which have to be list items, as `ChangeRow` makes them, because they land
 * in a `ul`.
 */
import type { LucideIcon } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { cn } from '../../../lib/cn.ts'

/** A card shows so many rows until more are asked for. */
const SHOWN_ROWS = 5

type ChangeCardProps = {
  children: ReactNode
  heading: string
  /** How many rows are left out, and what shows them. */
  hidden?: number
  icon: LucideIcon
  onShowMore?: () => void
  slot: string
}

/** What a turn changed outside the chat, as a list. */
export const ChangeCard = ({ children, heading, hidden = 0, icon: Icon, onShowMore, slot }: ChangeCardProps) => (
  <section aria-label={heading} className="overflow-clip rounded-xl bg-card text-sm shadow-sm" data-slot={slot}>
    <h3 className="flex min-h-9 items-center gap-2 px-3 font-medium">
      <Icon absoluteStrokeWidth aria-hidden className="shrink-0 text-muted-foreground" size={14} strokeWidth={1.5} />
      {heading}
    </h3>
    <ul className="border-t border-border py-1">{children}</ul>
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

type ChangeRowProps = {
  /** Stands before the name. */
  lead: ReactNode
  lines: readonly ReactNode[]
  name: ReactNode
  /**
   * Turns the whole row into a button. Without it the row is a plain block that takes no focus.
   */
  onOpen?: () => void
}

export function ChangeRow({ lead, lines, name, onOpen }: ChangeRowProps) {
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
  const className = 'flex w-full min-w-0 items-start gap-2 px-3 py-1.5 text-left'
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

/** The rows that a card shows now. Once all are shown, they stay. */
export function useShown<Row>(rows: readonly Row[]): { shown: readonly Row[]; hidden: number; onShowMore: () => void } {
  // This belongs to the component that calls the hook, so mounting that anew folds the list again.
  const [showsAll, setShowsAll] = useState(false)
  const shown = showsAll ? rows : rows.slice(0, SHOWN_ROWS)
  // Of seven rows, five are shown and `hidden` is 2. After the press `shown` is the whole list and
  // `hidden` is 0, which also takes the button away.
  return { shown, hidden: rows.length - shown.length, onShowMore: () => setShowsAll(true) }
}
