/**
 * Returns the first line of another version of a text that the text doesn't have anywhere, if possible one with a word that it doesn't have. A
 * line to which something was only added is still there.
 */
export function firstLacking(text: string, other: string): string | undefined {
  const here = new Set(linesOf(text))
  const lacking = linesOf(other).filter((line) => line !== '' && !here.has(line))
  if (!lacking.length) return undefined
  const words = new Set(wordsOf(text))
  return lacking.find((line) => wordsOf(line).some((word) => !words.has(word))) ?? lacking.find((line) => !isWithin(text, line))
}

const linesOf = (text: string): string[] => text.split('\n').map((line) => line.trim())
const wordsOf = (text: string): string[] => text.match(/[\p{L}\p{N}]+/gu) ?? []

/** Whether a line of the text has these words, and more before or after them. */
export function isWithin(text: string, words: string): boolean {
  for (let at = text.indexOf(words); at >= 0; at = text.indexOf(words, at + 1)) {
    const around = text.slice(Math.max(0, at - 1), at) + text.slice(at + words.length, at + words.length + 1)
    if (!/[\p{L}\p{N}]/u.test(around)) return true
  }
  return false
}
