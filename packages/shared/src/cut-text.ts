const isLow = (unit: number) => unit >= 0xdc00 && unit <= 0xdfff
const isHigh = (unit: number) => unit >= 0xd800 && unit <= 0xdbff
const splitsPair = (text: string, at: number) => isHigh(text.charCodeAt(at - 1)) && isLow(text.charCodeAt(at))

/** The first characters of a text, at most `length`. No character is cut in half. */
export function startOfText(text: string, length: number): string {
  return text.length <= length ? text : text.slice(0, splitsPair(text, length) ? length - 1 : length)
}

/** The last characters of a text, at most `length`. No character is cut in half. */
export function endOfText(text: string, length: number): string {
  const from = text.length - length
  return from <= 0 ? text : text.slice(splitsPair(text, from) ? from + 1 : from)
}

/** The beginning of a text, cut between words. */
export function cutAtWord(text: string, length: number): string {
  const trimmed = text.trim()
  if (trimmed.length <= length) return trimmed
  return (startOfText(trimmed, length + 1).match(/^[\s\S]*\S(?=\s)/)?.[0] ?? startOfText(trimmed, length)).trimEnd()
}
