/*
 * Builds one English sentence from the kinds of data that were cleared, naming the time range only
 * for history.
 */
import { timeRangeOf, type TimeRangeId } from '../../../kit/tools/time-ranges.ts'

export type ClearedChoice = { history: boolean; siteData: boolean; cache: boolean; range: TimeRangeId }

const LIST = new Intl.ListFormat('en-US', { type: 'conjunction' })

/** The message shown after browsing data has been cleared. */
export function clearedMessage({ cache, history, range, siteData }: ClearedChoice): string {
  // An unknown range gives no phrase instead of throwing.
  const { phrase } = timeRangeOf(range) ?? {}
  const cleared = [
    ...(history ? [phrase ? `your history ${phrase}` : 'your history'] : []),
    ...(siteData ? ['cookies', 'site data'] : []),
    ...(cache ? ['cached files'] : []),
  ]
  // For example, site data and cache give "Cleared cookies, site data, and cached files."
  return `Cleared ${LIST.format(cleared)}.`
}
