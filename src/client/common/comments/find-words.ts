/*
 * Describes a stretch of text by its content and later finds its offsets again, even if other
 * parts of the text have changed. Quoting widens the stretch line by line until it occurs once,
 * and finding demands that same uniqueness. If widening fails, the recorded offset and text length
 * decide instead.
 */
import type { QuotedWords } from './quoted-words.ts'

/** Shorter words may turn up anywhere, so they are looked for together with their lines. */
const DISTINCT_CHARS = 20
const MAX_LINES_AROUND = 40

export function quoteWords(text: string, from: number, to: number): QuotedWords {
  let [start, end] = to - from < DISTINCT_CHARS ? [lineStart(text, from), lineEnd(text, to)] : [from, to]
  let isOnly = isOnce(text, text.slice(start, end))
  for (let lines = 0; !isOnly && lines < MAX_LINES_AROUND; lines++) {
    // Even passes add a line above, odd ones a line below. The `+ 1` steps over the line break at
    // `end`, without which the stretch would never grow downwards.
    if (lines % 2) end = lineEnd(text, end + 1)
    else start = lineStart(text, start - 1)
    isOnly = isOnce(text, text.slice(start, end))
  }
  const words = { before: text.slice(start, from), quote: text.slice(from, to), after: text.slice(to, end) }
  return isOnly ? words : { ...words, alike: { at: from, outOf: text.length } }
}

/** Returns undefined if the words are gone or can't be told from others. */
export function findWords(text: string, { after, alike, before, quote }: QuotedWords): { from: number; to: number } | undefined {
  const stretch = before + quote + after
  if (!quote) return undefined
  // `alike.at` is where the quote starts, not the stretch: at 10 with 4 characters before it, the
  // stretch must start at 6.
  const at = alike ? alike.at - before.length : text.indexOf(stretch)
  const isFound = alike ? text.length === alike.outOf && text.startsWith(stretch, at) : isOnce(text, stretch)
  return isFound ? { from: at + before.length, to: at + before.length + quote.length } : undefined
}

function isOnce(text: string, words: string): boolean {
  const at = text.indexOf(words)
  // Searching on from `at + 1` also counts overlapping repeats, so "aa" is not unique in "aaa".
  return at >= 0 && !text.includes(words, at + 1)
}

/**
 * A break at `at` itself ends the line, so the search starts one before it.
 */
const lineStart = (text: string, at: number) => (at <= 0 ? 0 : text.lastIndexOf('\n', at - 1) + 1)
function lineEnd(text: string, at: number): number {
  const end = text.indexOf('\n', at)
  return end < 0 ? text.length : end
}
