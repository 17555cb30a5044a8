/*
 * Draws a labelled select over `TIME_RANGES` and keeps no choice itself: `range` comes from the
 * caller, and a pick goes back through `onChange`.
 */
import { useId } from 'react'
import { TIME_RANGES, type TimeRangeId } from '../../lib/time-ranges.ts'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../ui/select.tsx'

type TimeRangeRowProps = { disabled: boolean; onChange: (range: TimeRangeId) => void; range: TimeRangeId }

/** How far back a dialog clears. */
export function TimeRangeRow({ disabled, onChange, range }: TimeRangeRowProps) {
  // Links the visible words to the trigger by `aria-labelledby`; being unique per instance, it
  // lets several rows share a page.
  const id = useId()
  // Both `items` and the list take their values from `TIME_RANGES` ids, which the cast to
  // `TimeRangeId` relies on.
  return (
    <div className="flex items-center justify-between gap-3">
      <span id={id}>Time range</span>
      <Select
        disabled={disabled}
        items={Object.fromEntries(TIME_RANGES.map((one) => [one.id, one.label]))}
        onValueChange={(chosen) => onChange(chosen as TimeRangeId)}
        value={range}
      >
        <SelectTrigger aria-labelledby={id} size="sm">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {TIME_RANGES.map((one) => (
            <SelectItem key={one.id} value={one.id}>
              {one.label}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </div>
  )
}
