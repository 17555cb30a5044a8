import { Fragment, useSyncExternalStore } from 'react'
import type { WrittenOn } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { displayLocale } from '../../../../kit/tools/display-locale.ts'
import { CLOCK_TIME } from '../../../../kit/tools/format-time.ts'
import { clockSubscriber, daysBetween, getSharedNow } from '../../../../kit/tools/relative-time.ts'
import { ModelSwitch, ModelUsageChip, type ModelSwitchProps } from '../model-chips/model-chip.tsx'
import type { ModelUsage } from '../model-chips/models-answering.ts'

/** What to show above a message from the person, where the reader needs it. */
export type ChatSeparator = {
  at: Date
  /** Shows the day and the time. */
  timed?: boolean
  /** The person continued on another computer. */
  computer?: ComputerMoveProps
  /** The person switched to another model. */
  change?: ModelSwitchProps
  /** How the model that answers from here on was used. */
  usage?: ModelUsage
}

const MINUTE_MS = 60_000
const formats = new Map<string, Intl.DateTimeFormat>()
function format(date: Date, options: Intl.DateTimeFormatOptions): string {
  const key = JSON.stringify(options)
  const known = formats.get(key) ?? new Intl.DateTimeFormat(displayLocale, options)
  formats.set(key, known)
  return known.format(date)
}

/** Names a day relative to `now`. */
export function separatorDayLabel(date: Date, now: Date): string {
  const ago = daysBetween(date, now)
  if (ago === 0) return 'Today'
  if (ago === 1) return 'Yesterday'
  if (ago > 1 && ago < 7) return format(date, { weekday: 'long' })
  const day = { weekday: 'short', month: 'short', day: 'numeric' } as const
  return format(date, date.getFullYear() === now.getFullYear() ? day : { ...day, year: 'numeric' })
}

export const separatorTimeLabel = (date: Date): string => CLOCK_TIME.format(date)

export type ComputerMoveProps = Record<'from' | 'to', Pick<WrittenOn, 'here' | 'name'>>
const computerWords = ({ here, name }: ComputerMoveProps['to']) => (here ? 'this computer' : name)

const ComputerMove = ({ from, to }: ComputerMoveProps) => (
  <span title={`Before that on ${computerWords(from)}`}>Continued on {computerWords(to)}</span>
)

/** A quiet line between two turns: "Today 09:38 · Auto". */
export function ChatSeparatorRow({ at, change, computer, timed = false, usage }: ChatSeparator) {
  // All separators share one clock, so that "Today" becomes "Yesterday" everywhere at once.
  const now = new Date(useSyncExternalStore(clockSubscriber(MINUTE_MS), getSharedNow))
  const pieces = [
    timed && (
      <span key="time">
        {separatorDayLabel(at, now)} {separatorTimeLabel(at)}
      </span>
    ),
    computer && <ComputerMove key="computer" {...computer} />,
    change ? <ModelSwitch key="model" {...change} /> : usage && <ModelUsageChip key="model" usage={usage} />,
  ].filter((piece) => piece !== false && piece !== undefined)
  return (
    <p
      className="flex flex-wrap items-center justify-center gap-x-1 pb-5 text-center text-xs text-muted-foreground tabular-nums select-none"
      data-slot="chat-separator"
    >
      {pieces.map((piece, index) => (
        <Fragment key={index}>
          {index > 0 && <span aria-hidden>·</span>}
          {piece}
        </Fragment>
      ))}
    </p>
  )
}
