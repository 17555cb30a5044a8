import { longDuration } from '@tesselwick/shared/duration-words.ts'

// How a written chat names its days, times and lengths of time: in English, as all its words are.

const DAY = new Intl.DateTimeFormat('en-GB', { day: 'numeric', month: 'long', weekday: 'long', year: 'numeric' })
const TIME = new Intl.DateTimeFormat('en-GB', { hour: '2-digit', minute: '2-digit' })

export const dayHeading = (at: Date): string => DAY.format(at)
export const timeHeading = (at: Date): string => TIME.format(at)
export const spokenDuration = (ms: number): string => (ms < 1000 ? 'a moment' : longDuration(ms))
