import { useEffect, useState } from 'react'

function clockParts(ms: number) {
  const total = Math.max(0, Math.floor(ms / 1000))
  return { hours: Math.floor(total / 3600), minutes: Math.floor(total / 60) % 60, seconds: total % 60 }
}
const twoDigits = (value: number) => `${value}`.padStart(2, '0')

/** A running clock: "0:08", "1:22", "1:02:05". */
export function formatClock(ms: number): string {
  const { hours, minutes, seconds } = clockParts(ms)
  return hours ? `${hours}:${twoDigits(minutes)}:${twoDigits(seconds)}` : `${minutes}:${twoDigits(seconds)}`
}

/** An elapsed time spelt out: "12s", "1 min 12s", "1 hr 4 min". */
export function formatSpan(ms: number): string {
  const { hours, minutes, seconds } = clockParts(ms)
  if (hours) return `${hours} hr ${minutes} min`
  return minutes ? `${minutes} min ${seconds}s` : `${seconds}s`
}

/**
 * The current time, updated every `intervalMs`. Use the unit that the clock shows, because a clock that stands still looks as if the work
 * had ended.
 */
export function useNow(intervalMs: number): number {
  const [now, setNow] = useState(() => Date.now())
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), intervalMs)
    return () => clearInterval(timer)
  }, [intervalMs])
  return now
}

/** The current time, updated every second while `active`, and then kept. */
export function useTicking(active: boolean): number {
  const [now, setNow] = useState(() => Date.now())
  useEffect(() => {
    if (!active) return undefined
    const tick = () => setNow(Date.now())
    tick()
    const timer = setInterval(tick, 1000)
    return () => clearInterval(timer)
  }, [active])
  return now
}

/** The longest time that a timer can wait. Longer waits are split. */
const LONGEST_WAIT_MS = 2 ** 31 - 1

/** Whether a moment, in milliseconds since the epoch, has passed. */
export function usePassed(at: number | undefined): boolean {
  const [now, setNow] = useState(() => Date.now())
  useEffect(() => {
    if (at === undefined) return undefined
    let timer: ReturnType<typeof setTimeout>
    const wait = () => {
      const left = at - Date.now()
      if (left <= 0) setNow(Date.now())
      else timer = setTimeout(wait, Math.min(left, LONGEST_WAIT_MS))
    }
    wait()
    return () => clearTimeout(timer)
  }, [at])
  return at !== undefined && now >= at
}
