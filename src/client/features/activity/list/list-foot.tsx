/*
 * Picks one of four endings for the list: a failure with a retry button, a sign that reading goes
 * on, nothing, or a sentence for an empty list. The checks run in that order and the first that
 * holds wins. `isEmpty` and `isNarrowed` then choose the wording within an ending.
 */
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Delayed } from '../../../kit/ui/delayed.tsx'
import { Skeleton } from '../../../kit/ui/skeleton.tsx'
import { Spinner } from '../../../kit/ui/spinner.tsx'

type ListFootProps = { failure: Error | null | undefined; isEmpty: boolean; isNarrowed: boolean; isReading: boolean; onRetry: () => void }

/** What the list shows below its rows, or instead of them when it is empty. */
export function ListFoot({ failure, isEmpty, isNarrowed, isReading, onRetry }: ListFootProps) {
  // Comes before the reading check, so a failure stays visible with its button even if `isReading`
  // is true as well. Rows that did load remain above it, which is why the text then speaks of
  // older activity only.
  if (failure)
    return (
      <div className="grid justify-items-center gap-3 py-10 text-center" role="alert">
        <p className="px-4 text-pretty break-words text-muted-foreground">
          {isEmpty ? 'Couldn’t load your activity.' : 'Couldn’t load older activity.'} {reasonOf(failure)}
        </p>
        <Button onClick={onRetry} size="sm" type="button">
          Try again
        </Button>
      </div>
    )
  // Placeholder rows suit only a first load without a search. A narrowed list can be empty because
  // nothing has matched so far, so it gets the line about looking further back, as does a list
  // that already has rows.
  if (isReading)
    return (
      <Delayed key="reading">
        {isEmpty && !isNarrowed ? (
          <LoadingRows />
        ) : (
          <p className="flex items-center justify-center gap-2 py-6 text-muted-foreground" role="status">
            <Spinner className="size-4" delay={0} />
            Looking further back…
          </p>
        )}
      </Delayed>
    )
  // Past this point nothing has failed and nothing is being read, so an empty list is really
  // empty.
  if (!isEmpty) return null
  return (
    <p className="px-4 py-16 text-center text-pretty text-muted-foreground">
      {isNarrowed ? 'Nothing matches.' : 'What you do in Tesselwick shows up here, with each request to a model.'}
    </p>
  )
}

/**
 * The widths differ to look like real titles. They also serve as React keys, so no width may occur
 * twice.
 */
const LoadingRows = () => (
  <div aria-label="Loading activity" className="grid gap-3.5 px-2 pt-8" role="status">
    {['w-48', 'w-64', 'w-40', 'w-56', 'w-44'].map((width) => (
      <div className="flex items-center gap-3" key={width}>
        <Skeleton className="size-5" />
        <div className="grid gap-1.5">
          <Skeleton className={cn('h-3', width)} />
          <Skeleton className="h-2.5 w-24" />
        </div>
      </div>
    ))}
  </div>
)
