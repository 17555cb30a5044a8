/*
 * Draws one row of the list of what goes with feedback, and a placeholder for a row still to come.
 */
import type { FeedbackPart } from '../../../lib/problem-reports/parts.ts'
import { Button } from '../../ui/button.tsx'
import { Skeleton } from '../../ui/skeleton.tsx'
import { Switch } from '../../ui/switch.tsx'

/**
 * Shared by both kinds of row, so the list keeps the same least height and padding when real rows
 * replace the loading ones.
 */
const ROW = 'flex min-h-14 items-center gap-3 py-2 pr-2 pl-3'

/**
 * `item` is left out because the list keeps it for the key and for `onView`. Without `sending`, as
 * for the window captures, the row has no switch.
 */
type PartRowProps = Omit<FeedbackPart, 'item'> & {
  onView: () => void
  /** The person comes back from its review. */
  takesFocus: boolean
}

/** Something that goes with feedback: what it is, whether it goes, and a look at it. */
export const PartRow = ({ line, onView, sending, takesFocus, title }: PartRowProps) => (
  <li className={ROW}>
    <div className="min-w-0 flex-1">
      <p className="font-medium">{title}</p>
      <p className="line-clamp-2 text-xs text-pretty wrap-anywhere text-muted-foreground">{line}</p>
    </div>
    {sending && <Switch aria-label={`Send ${title.toLowerCase()}`} checked={sending.on} onCheckedChange={sending.set} />}
    <Button aria-label={`View ${title}`} autoFocus={takesFocus} onClick={onView} size="sm" type="button" variant="ghost">
      View
    </Button>
  </li>
)

export const PartRowLoading = () => (
  <li className={ROW}>
    <div className="grid flex-1 gap-1.5">
      <Skeleton className="h-3.5 w-24" />
      <Skeleton className="h-3 w-56 max-w-full" />
    </div>
    <Button disabled size="sm" type="button" variant="ghost">
      View
    </Button>
  </li>
)
