import { useId } from 'react'
import type { FeedbackPart } from '../../common/problem-reports/parts.ts'
import { Button } from '../../kit/ui/button.tsx'
import { Skeleton } from '../../kit/ui/skeleton.tsx'
import { Switch } from '../../kit/ui/switch.tsx'

/** The id of the row about attached captures. All other parts use the id of their item. */
export const CAPTURES = 'captures'

type PartsListProps = {
  hasCaptures: boolean
  /** Set if reading failed, so that only the write-ups are known. */
  hasFailed: boolean
  lastViewed: string | undefined
  /** How many rows are still loading. */
  loading: number
  onRetry: () => void
  onView: (id: string) => void
  parts: readonly FeedbackPart[]
}

/** Everything sent with feedback besides the message and its pictures. */
export function PartsList({ hasCaptures, hasFailed, lastViewed, loading, onRetry, onView, parts }: PartsListProps) {
  const id = useId()
  return (
    <section aria-labelledby={id} className="grid gap-1.5">
      <h3 className="font-medium" id={id}>
        What’s included
      </h3>
      <ul className="divide-y divide-border rounded-xl inset-ring inset-ring-border">
        {parts.map(({ item, ...part }) => (
          <PartRow {...part} key={item.id} onView={() => onView(item.id)} takesFocus={lastViewed === item.id} />
        ))}
        {Array.from({ length: loading }, (_, index) => (
          <PartRowLoading key={index} />
        ))}
        {hasCaptures && (
          <PartRow
            line="When and where in the window each was taken."
            onView={() => onView(CAPTURES)}
            takesFocus={lastViewed === CAPTURES}
            title="Window captures"
          />
        )}
        {hasFailed && (
          <li className="flex items-center justify-between gap-3 px-3 py-2" role="alert">
            <span className="text-destructive-ink">Couldn’t collect the rest, so it won’t be included.</span>
            <Button onClick={onRetry} size="sm" type="button" variant="outline">
              Try again
            </Button>
          </li>
        )}
      </ul>
    </section>
  )
}

const ROW = 'flex min-h-14 items-center gap-3 py-2 pr-2 pl-3'

type PartRowProps = Omit<FeedbackPart, 'item'> & {
  onView: () => void
  /** Set when the person returns from this part's review. */
  takesFocus: boolean
}

/** A part of feedback, with a switch that includes it and a button to review it. */
const PartRow = ({ line, onView, sending, takesFocus, title }: PartRowProps) => (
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

const PartRowLoading = () => (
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
