import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { Square, SquareTerminal } from 'lucide-react'
import { counted } from '@tesselwick/shared/counted.ts'
import { displayLocale } from '../../../kit/tools/display-locale.ts'
import { CLOCK_TIME } from '../../../kit/tools/format-time.ts'
import { daysBetween } from '../../../kit/tools/relative-time.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { formatClock } from './time.ts'

export type ListedCommand = {
  startedAt: Date | number
  /** How long the command ran, in milliseconds. Missing while it runs. */
  ranMs?: number
  /** It ended because the app was closed. */
  isEndedByQuit?: boolean
  /** When the command will be stopped if it is still running. */
  dueAt?: Date | number
}

/** The second line of a command's row. `now` is in milliseconds. */
export function commandLine({ dueAt, isEndedByQuit, ranMs, startedAt }: ListedCommand, now: number): string {
  const start = `Started ${spokenTime(Number(startedAt), now)}`
  const due = dueAt === undefined ? undefined : Number(dueAt)
  if (isEndedByQuit) return `Command · ${start} · Stopped when ${APP_NAME} closed`
  if (ranMs !== undefined) return `Command · ${start} · Ran ${formatRoughSpan(ranMs)}`
  if (due !== undefined && due > now) return `Command · Ends ${spokenTime(due, now)}`
  return `Command · ${start} · ${formatClock(now - Number(startedAt))}`
}

const DAY = new Intl.DateTimeFormat(displayLocale, { day: 'numeric', month: 'long' })
const DAY_WORDS: Partial<Record<number, string>> = { [-1]: 'yesterday ', 0: '', 1: 'tomorrow ' }

/** "at 02:18", "tomorrow at 02:18", "on 3 March at 02:18". */
function spokenTime(at: number, now: number): string {
  return `${DAY_WORDS[daysBetween(now, at)] ?? `on ${DAY.format(at)} `}at ${CLOCK_TIME.format(at)}`
}

/** A rounded duration: "12 seconds", "4 minutes", "2 hours". */
function formatRoughSpan(ms: number): string {
  const seconds = Math.round(ms / 1000)
  if (seconds < 60) return counted(Math.max(1, seconds), 'second')
  const minutes = Math.round(seconds / 60)
  return minutes < 60 ? counted(minutes, 'minute') : counted(Math.round(minutes / 60), 'hour')
}

export const CommandMark = () => (
  <span className="grid size-9 shrink-0 place-items-center rounded-md bg-muted" data-slot="command-mark">
    <SquareTerminal absoluteStrokeWidth aria-hidden className="text-muted-foreground" size={20} strokeWidth={1.5} />
  </span>
)

export const StopButton = ({ disabled, onStop }: { disabled?: boolean; onStop: () => void }) => (
  <Button disabled={disabled} onClick={onStop} size="xs" type="button" variant="outline">
    <Square aria-hidden className="size-2.5 fill-current" />
    Stop
  </Button>
)
