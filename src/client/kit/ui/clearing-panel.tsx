/*
 * Shows a dialog for clearing data of a chosen period. The owner holds the period and the selected
 * kinds of data, and passes them in with the function that clears. The panel itself only tracks
 * whether that is running and how it failed. Success shows a toast and closes the dialog, while
 * failure keeps it open with advice and another try. `BoxRow` is meant for the rows that the owner
 * passes as children.
 */
import { useId, useState, type ReactNode } from 'react'
import { TIME_RANGES, type TimeRangeId } from '../tools/time-ranges.ts'
import { Button } from './button.tsx'
import { Checkbox } from './checkbox.tsx'
import { DialogClose, DialogContent, DialogFooter, DialogHeader, DialogTitle } from './dialog.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from './select.tsx'
import { Spinner } from './spinner.tsx'
import { recordShown, toast, toastServices } from './toast/index.ts'

/**
 * Used for the message in the dialog, for the log and for the record of what was shown, so the
 * three stay the same.
 */
const FAILED = 'Couldn’t clear everything.'
/**
 * The advice when `adviceOf` is missing or has nothing to say about the error.
 */
const STILL_THERE = 'Some of it may still be there.'

type ClearingPanelProps = {
  /** Explains what wasn't cleared, if the error tells. */
  adviceOf?: (cause: unknown) => string | undefined
  /** Whether anything is selected. */
  canClear: boolean
  /** The rows for the kinds of data that can be cleared. */
  children: (isClearing: boolean) => ReactNode
  /** Returns a message that says what was cleared. */
  clear: () => Promise<string>
  /**
   * Called once clearing has succeeded. Cancel goes through `DialogClose` instead.
   */
  close: () => void
  onExitComplete: () => void
  /**
   * The period is controlled from outside, so the choice shows only after the owner passes the new
   * `range` back.
   */
  onRange: (range: TimeRangeId) => void
  range: TimeRangeId
  title: string
}

/** Clears the selected data of the selected period, or shows why that failed. */
export function ClearingPanel({ adviceOf, canClear, children, clear, close, onExitComplete, onRange, range, title }: ClearingPanelProps) {
  // Set back only after a failure. After a success it stays true, so the button can't start a
  // second run while the dialog closes.
  const [isClearing, setClearing] = useState(false)
  // Holds the advice, not the whole message. Being defined is what shows the message and turns
  // "Clear" into "Try again".
  const [failure, setFailure] = useState<string>()
  // The button is marked with `aria-disabled` rather than disabled, so it keeps the focus during a
  // run but also still receives clicks. Its click handler therefore has to check this value too.
  const isReady = canClear && !isClearing

  async function run() {
    setClearing(true)
    // Takes away the message of the last try, so that an old failure isn't shown next to a running
    // attempt.
    setFailure(undefined)
    try {
      // The toast waits for the message that `clear` returns, so nothing is announced or closed
      // before the work is done.
      toast(await clear())
      close()
    } catch (cause) {
      // Worked out once, so that the dialog and the record carry the same words. If `adviceOf`
      // returns undefined, the message reads “Couldn’t clear everything. Some of it may still be
      // there.”
      const advice = adviceOf?.(cause) ?? STILL_THERE
      toastServices().logger.error(FAILED, cause)
      recordShown(FAILED, advice)
      setFailure(advice)
      // Makes the button usable again, as well as the period and the rows.
      setClearing(false)
    }
  }

  return (
    <DialogContent aria-describedby={undefined} onExitComplete={onExitComplete}>
      <DialogHeader>
        <DialogTitle>{title}</DialogTitle>
      </DialogHeader>
      <div className="grid gap-4">
        <TimeRangeRow disabled={isClearing} onChange={onRange} range={range} />
        <div className="grid gap-3">{children(isClearing)}</div>
      </div>
      {failure !== undefined && (
        <p className="text-destructive-ink" role="alert">
          {FAILED} {failure}
        </p>
      )}
      <DialogFooter>
        <DialogClose asChild>
          <Button type="button" variant="outline">
            Cancel
          </Button>
        </DialogClose>
        <Button
          aria-disabled={!isReady}
          className="aria-disabled:cursor-not-allowed aria-disabled:opacity-50"
          onClick={() => isReady && void run()}
          type="button"
          variant="destructive"
        >
          {isClearing && <Spinner delay={0} />}
          {failure === undefined ? 'Clear' : 'Try again'}
        </Button>
      </DialogFooter>
    </DialogContent>
  )
}

type TimeRangeRowProps = { disabled: boolean; onChange: (range: TimeRangeId) => void; range: TimeRangeId }

/**
 * The select gets a map from id to label, so that the closed control can show the label of the
 * chosen id. The cast holds because every item offered comes from `TIME_RANGES`.
 */
function TimeRangeRow({ disabled, onChange, range }: TimeRangeRowProps) {
  // Ties the visible text to the trigger, since a `span` doesn't name a control by itself.
  const id = useId()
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

type BoxRowProps = {
  checked: boolean
  /** How much there is, once it is known. */
  detail?: string | undefined
  disabled?: boolean
  label: string
  /**
   * Gets a plain boolean. The row turns anything other than true into false, so owners needn't
   * handle the mixed state.
   */
  onCheckedChange: (checked: boolean) => void
}

/** A kind of data that can be cleared. The second line keeps its height, so that nothing jumps when the amount appears. */
export function BoxRow({ checked, detail = '', disabled, label, onCheckedChange }: BoxRowProps) {
  // The label element wraps both lines, so a click on either toggles the box. The ids keep their
  // roles apart for screen readers: the first line is the name and the amount is only the
  // description.
  const id = useId()
  return (
    <label className="flex items-start gap-2.5 select-none">
      <Checkbox
        aria-describedby={`${id}-detail`}
        aria-labelledby={`${id}-label`}
        checked={checked}
        className="mt-0.5"
        disabled={disabled}
        onCheckedChange={(next) => onCheckedChange(next === true)}
      />
      <span className="min-w-0">
        <span className="block" id={`${id}-label`}>
          {label}
        </span>
        <span className="block min-h-4 text-xs text-muted-foreground tabular-nums" id={`${id}-detail`}>
          {detail}
        </span>
      </span>
    </label>
  )
}
