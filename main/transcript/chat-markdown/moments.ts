import { longDuration } from '@tesselwick/shared/duration-words.ts'

// Formats dates, times and durations for a written chat, always in English like the rest of its text.

// Created when first used, because loading a language's data takes time that the launch can't spare.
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
