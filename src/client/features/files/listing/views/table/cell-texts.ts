/*
 * Turns an entry's values into the text of its table cells. `listCellText` picks the formatter by
 * column, and dates go through a long or a short form that share the naming of recent days.
 * Missing values end up as the same placeholder.
 */
import { displayLocale } from '../../../../../kit/tools/display-locale.ts'
import { CLOCK_TIME, formatTimestamp } from '../../../../../kit/tools/format-time.ts'
import { daysBetween } from '../../../../../kit/tools/relative-time.ts'
import type { ListingColumn, ListingEntry } from '../../contracts.ts'
import { entryKindLabel } from '../../../../../common/files/listing/kinds.ts'
import { formatByteSize } from '../../../../../common/files/listing/sorting.ts'

const NOTHING = '--'
const SHORT_DAY = new Intl.DateTimeFormat(displayLocale, { day: 'numeric', month: 'short' })
const DAY_IN_FIGURES = new Intl.DateTimeFormat(displayLocale, { dateStyle: 'short' })

/** A date in its long form: "Today at 09:31", "18 Dec 2026, 16:02". */
export function formatListDate(value: string | undefined): string {
  const date = new Date(value ?? NaN)
  // A missing value makes an invalid date, which falls through to the placeholder below.
  const day = namedDayOf(date)
  return day ? `${day} at ${CLOCK_TIME.format(date)}` : formatTimestamp(value) || NOTHING
}

/** A date in its short form: "09:31", "Yesterday", "18 Dec". Set `isDayNamed` if a heading already names the day. */
export function formatShortListDate(value: string | undefined, { isDayNamed = false } = {}): string {
  const date = new Date(value ?? NaN)
  // `Intl` formatters throw on an invalid date, so it must be caught here.
  if (Number.isNaN(date.getTime())) return NOTHING
  const day = namedDayOf(date)
  // Yesterday becomes a bare time only under a heading that names the day.
  if (day === 'Today' || (day && isDayNamed)) return CLOCK_TIME.format(date)
  return day ?? (date.getFullYear() === new Date().getFullYear() ? SHORT_DAY : DAY_IN_FIGURES).format(date)
}

/**
 * A difference of 0 or 1 picks a name. Other numbers, such as 5 or -1, miss the array and give
 * undefined.
 */
const namedDayOf = (date: Date): 'Today' | 'Yesterday' | undefined => (['Today', 'Yesterday'] as const)[daysBetween(date, new Date())]

export function listCellText(entry: ListingEntry, column: ListingColumn, { isDayNamed = false, short = false } = {}): string {
  switch (column) {
    case 'kind':
      return entryKindLabel(entry)
    case 'size':
      // Folders show the placeholder.
      return (entry.kind === 'file' && formatByteSize(entry.size)) || NOTHING
    default:
      return short ? formatShortListDate(entry[column], { isDayNamed }) : formatListDate(entry[column])
  }
}
