/*
 * Draws one usage span of a plan as a label, a percentage and a bar, with the time of its reset
 * where one is known. The bar is named by the visible label through a generated id, so that
 * several rows can stand on one page.
 */
import type { UsageWindow } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { useId } from 'react'
import { displayLocale } from '../../../lib/display-locale.ts'
import { momentOf } from '../../../lib/provider-connect/when-phrase.ts'
import { Progress } from '../../ui/progress.tsx'

/**
 * Both formatters are built once when the module loads and shared by all rows, as making one is
 * far costlier than using it.
 */
const day = new Intl.DateTimeFormat(displayLocale, { day: 'numeric', month: 'short' })
const clock = new Intl.DateTimeFormat(displayLocale, { hour: 'numeric', hour12: true, minute: '2-digit' })

/** How much of a plan is used, of one of the spans that it is measured by. */
export function UsageWindowRow({ window: { label, resetsAt, used } }: { window: UsageWindow }) {
  const labelId = useId()
  // Without a moment the reset line is left out. `used` is on a scale of 0 to 100: 41.6 reads as
  // 42% while the bar gets 41.6.
  const resets = momentOf(resetsAt)
  return (
    <div className="grid gap-1 text-xs">
      <div className="flex justify-between gap-2">
        <span id={labelId}>{label} usage</span>
        <span className="text-muted-foreground tabular-nums">{Math.round(used)}% used</span>
      </div>
      <Progress aria-labelledby={labelId} className="h-1.5" value={used} />
      {resets && (
        <p className="text-muted-foreground">
          Resets {day.format(resets)} at {clock.format(resets)}
        </p>
      )}
    </div>
  )
}
