import { longDuration } from '@tesselwick/shared/duration-words.ts'

// How a written chat names its days, times and lengths of time: in English, as all its words are.

// Made at their first use: the first of a process reads a language's tables, which the start need not wait for.
let days: Intl.DateTimeFormat | undefined
let times: Intl.DateTimeFormat | undefined

export function dayHeading(at: Date): string {
  days ??= new Intl.DateTimeFormat('en-GB', { day: 'numeric', month: 'long', weekday: 'long', year: 'numeric' })
  return days.format(at)
}
export function timeHeading(at: Date): string {
  times ??= new Intl.DateTimeFormat('en-GB', { hour: '2-digit', minute: '2-digit' })
  return times.format(at)
}
export const spokenDuration = (ms: number): string => (ms < 1000 ? 'a moment' : longDuration(ms))
