import { useId } from 'react'
import type { FeedbackPart } from '../../../lib/problem-reports/parts.ts'
import { Button } from '../../ui/button.tsx'
import { PartRow, PartRowLoading } from './part-row.tsx'

/** Stands for what is told of the window captures among the pictures, as parts are known by their items' ids. */
export const CAPTURES = 'captures'

type PartsListProps = {
  hasCaptures: boolean
  /** Nothing is known but the write-ups. */
  hasFailed: boolean
  lastViewed: string | undefined
  /** How many rows are to come. */
  loading: number
  onRetry: () => void
  onView: (id: string) => void
  parts: readonly FeedbackPart[]
}

/** All that goes with feedback besides the note and its pictures. */
export function PartsList({ hasCaptures, hasFailed, lastViewed, loading, onRetry, onView, parts }: PartsListProps) {
  const id = useId()
  return (
    <section aria-labelledby={id} className="grid gap-1.5">
      <h3 className="font-medium" id={id}>
        What goes with it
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
            <span className="text-destructive-ink">Couldn’t gather the rest, so it won’t go along.</span>
            <Button onClick={onRetry} size="sm" type="button" variant="outline">
              Try again
            </Button>
          </li>
        )}
      </ul>
    </section>
  )
}
