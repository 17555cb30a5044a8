/*
 * Words one sentence from what was cleared and for which period; a range without a phrase reads as
 * everything.
 */
import { timeRangeOf } from '../../../kit/tools/time-ranges.ts'

type ClearedActivity = { actions: boolean; range: string; requests: boolean }

/** The message shown after activity has been cleared. */
export function activityClearedMessage({ actions, range, requests }: ClearedActivity): string {
  // At least one of the two must be true, as neither would read as AI requests.
  const what = actions ? (requests ? 'your activity and AI requests' : 'your activity') : 'your AI requests'
  const phrase = timeRangeOf(range)?.phrase
  return phrase ? `Cleared ${what} ${phrase}.` : `Cleared all ${what}.`
}
