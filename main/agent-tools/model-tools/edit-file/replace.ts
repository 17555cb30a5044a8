import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { isDisproportionateMatch } from './disproportion.ts'
import { MATCHERS, SimpleReplacer } from './matchers.ts'

/** The text that an edit replaces, and every place where it occurs. */
export type Found = { search: string; places: number[] }

/** Loose matching scans the text many times, so larger files are searched only for the exact text. */
export const MAX_FILE_SIZE = 256_000

const SAME = 'oldString and newString must be different'
const EMPTY =
  'oldString cannot be empty when editing an existing file. Provide the exact text to replace, or use write_file for an intentional full-file replacement.'
const MISSING = 'oldString not found in content'
const AMBIGUOUS =
  'Found multiple matches for oldString. Include more surrounding code lines in oldString to uniquely identify which occurrence to replace.'
const TOO_LARGE =
  'Refusing replacement because the matched span is much larger than oldString. Re-read the file and provide the full exact oldString for the intended replacement.'

/** Replaces the text that `oldString` refers to with `newString`. */
export function replace(content: string, oldString: string, newString: string, replaceAll = false): Result<string> {
  const found = findReplaced(content, oldString, newString, replaceAll)
  return found.ok ? ok(withReplaced(content, found.value, newString)) : found
}

/**
 * Finds the text that `oldString` refers to. The strictest matcher that finds anything decides. If that finds several places, a looser
 * matcher could only pick one of them by chance.
 */
export function findReplaced(content: string, oldString: string, newString: string, replaceAll = false): Result<Found> {
  if (oldString === newString) return fail(new Error(SAME))
  if (!oldString) return fail(new Error(EMPTY))
  const answer = (search: string) => ok(replacedFor(search, { content, newString, oldString }))
  // A text of nothing but white space would match any other white space, so only an exact match counts.
  const isExactOnly = !oldString.trim() || Math.max(content.length, oldString.length) > MAX_FILE_SIZE
  for (const matcher of isExactOnly ? [SimpleReplacer] : MATCHERS) {
    let found: Match | undefined
    for (const search of matcher(content, oldString)) {
      const at = search ? content.indexOf(search) : -1
      if (at < 0) continue
      if (isDisproportionateMatch(search, oldString)) return fail(new Error(TOO_LARGE))
      if (replaceAll) return answer(search)
      if (content.includes(search, at + 1)) return fail(new Error(AMBIGUOUS))
      const here = { at, search }
      if (found && !holds(found, here) && !holds(here, found)) return fail(new Error(AMBIGUOUS))
      found ??= here
    }
    if (found) return answer(found.search)
  }
  return fail(new Error(MISSING))
}

type Match = { at: number; search: string }
const holds = (outer: Match, inner: Match) => inner.at >= outer.at && inner.at + inner.search.length <= outer.at + outer.search.length

type Asked = { content: string; oldString: string; newString: string }

/**
 * Returns what to replace for a match. A loose match ends before the newline of its last line. When whole lines are replaced by whole lines
 * or deleted, that newline is included, so that no empty line stays behind.
 */
function replacedFor(search: string, { content, newString, oldString }: Asked): Found {
  const places = placesOf(content, search)
  const isOfWholeLines = oldString.endsWith('\n') && (!newString || newString.endsWith('\n'))
  if (!isOfWholeLines || search.endsWith('\n')) return { search, places }
  const whole = { search: `${search}\n`, places: placesOf(content, `${search}\n`) }
  return whole.places.length === places.length ? whole : { search, places }
}

function placesOf(content: string, search: string): number[] {
  const places: number[] = []
  for (let at = content.indexOf(search); at >= 0; at = content.indexOf(search, at + search.length)) places.push(at)
  return places
}

export function withReplaced(content: string, { places, search }: Found, newString: string): string {
  const pieces: string[] = []
  let from = 0
  for (const at of places) {
    pieces.push(content.slice(from, at), newString)
    from = at + search.length
  }
  pieces.push(content.slice(from))
  return pieces.join('')
}
