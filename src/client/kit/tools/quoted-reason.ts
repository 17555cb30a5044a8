import { startOfText } from '@tesselwick/shared/cut-text.ts'

/** A longer text could push the app's own text or the buttons out of sight. */
const MOST_CHARS = 300
const QUOTES = /["“”„‟«»＂]/g

/**
 * Returns an agent's reason for a request in quotation marks. The text can't end the quotation itself, so that it never looks like the
 * app's own words on a card.
 */
export function quotedReason(given = ''): string {
  const said = given.trim().replace(QUOTES, "'")
  const reason = said.length > MOST_CHARS ? `${startOfText(said, MOST_CHARS).trimEnd()}…` : said
  return reason && `“${reason}”`
}
