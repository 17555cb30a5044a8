import { useMemo, useSyncExternalStore } from 'react'
import { Tooltip, TooltipContent, TooltipTrigger } from '../ui/tooltip.tsx'
import { clockSubscriber, formatAbsoluteTime, formatRelativeTime, getSharedNow, relativeTickMs } from '../tools/relative-time.ts'

const neverTicks = () => () => {}

/** Formats a time relative to now, and keeps the text current. Only renders again when the text may have changed. */
function useRelativeTime(date: Date | number): string {
  const at = Number(date)
  const tickMs = relativeTickMs(getSharedNow() - at)
  const now = useSyncExternalStore(tickMs === undefined ? neverTicks : clockSubscriber(tickMs), getSharedNow)
  return useMemo(() => formatRelativeTime(at, now), [at, now])
}

type RelativeTimeProps = {
  className?: string
  date: Date | number
  /** Whether the whole date shows under the pointer. */ tooltip?: boolean
}

export function RelativeTime({ className, date, tooltip = true }: RelativeTimeProps) {
  const words = <span className={className}>{useRelativeTime(date)}</span>
  if (!tooltip) return words
  return (
    <Tooltip>
      <TooltipTrigger asChild>{words}</TooltipTrigger>
      <TooltipContent>{formatAbsoluteTime(date)}</TooltipContent>
    </Tooltip>
  )
}
