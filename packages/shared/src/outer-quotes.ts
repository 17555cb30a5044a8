const MARK = /["“”„«»`]/
const MARKS_AROUND = /^["“”„«»`]+|["“”„«»`]+$/g
/** Unlike these quotes, an apostrophe has letters on both sides. */
const QUOTES_WITHIN = /(?<!\p{L})['‘’]|['‘’](?!\p{L})/u

/** Removes the quotes that a model puts around a whole line. Quotes around single words or names stay. */
export function withoutOuterQuotes(line: string): string {
  const text = line.trim()
  const bare = text.replace(MARKS_AROUND, '')
  if (bare !== text) return MARK.test(bare) ? text : bare.trim()
  const [, quoted] = /^['‘](.+)['’]$/.exec(text) ?? []
  return quoted === undefined || QUOTES_WITHIN.test(quoted) ? text : quoted.trim()
}
