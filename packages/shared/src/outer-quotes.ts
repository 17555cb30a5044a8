const MARK = /["“”„«»`]/
const MARKS_AROUND = /^["“”„«»`]+|["“”„«»`]+$/g
/** An apostrophe has letters on both sides. */
const QUOTES_WITHIN = /(?<!\p{L})['‘’]|['‘’](?!\p{L})/u

/** A line without the quotes that a model puts around it. Those of a word or a name in it stay. */
export function withoutOuterQuotes(line: string): string {
  const text = line.trim()
  const bare = text.replace(MARKS_AROUND, '')
  if (bare !== text) return MARK.test(bare) ? text : bare.trim()
  const [, quoted] = /^['‘](.+)['’]$/.exec(text) ?? []
  return quoted === undefined || QUOTES_WITHIN.test(quoted) ? text : quoted.trim()
}
