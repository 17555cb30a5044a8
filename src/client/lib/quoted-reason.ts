import { startOfText } from '@tesselwick/shared/cut-text.ts'

/** A flood of words must push neither the app's own nor the answers out of sight. */
const MOST_CHARS = 300
const QUOTES = /["“”„‟«»＂]/g

/** What an agent says it wants something for, in quotes that it cannot end: on a card it must never pass for the app's own words. */
export function quotedReason(given = ''): string {
  const said = given.trim().replace(QUOTES, "'")
  const reason = said.length > MOST_CHARS ? `${startOfText(said, MOST_CHARS).trimEnd()}…` : said
  return reason && `“${reason}”`
}
