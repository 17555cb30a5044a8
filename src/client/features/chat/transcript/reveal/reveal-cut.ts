import { endsFence, fenceMarksOf } from '@tesselwick/shared/code-fences.ts'
import { lineAt } from '@tesselwick/shared/line-at.ts'

/** Scripts without spaces between words. Text in them may be cut between any two characters. */
const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}\u3000-\u303f\uff00-\uff0f\uff1a-\uff20]/u
/**
 * Matches a table's row, also inside quotes and lists, and with its first pipe left out. A long sentence with a pipe in it, or one that
 * names a command, doesn't match.
 */
const TABLE_LINE = /^(?:[ \t>]*\|| {0,3}[^|\s`][^|`]{0,80}(?<!\\)\|)/
const TABLE_DIVIDER = /^[ \t>]*(?:\|\s*)?:?-+:?\s*(?:\|\s*:?-+:?\s*)*(?:\|\s*)?$/
/** What comes before the text of a line in quotes and lists. */
const LINE_MARKS = /^[ \t>]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)*/

/** Whether cutting a text at `at` leaves whole words. */
export function endsWord(text: string, at: number): boolean {
  const next = text.codePointAt(at)
  if (next !== undefined) {
    if (next >= 0xdc00 && next <= 0xdfff) return false
    const following = String.fromCodePoint(next)
    if (/\p{M}/u.test(following)) return false
    if (/\s/.test(following) || UNSPACED.test(following)) return true
  }
  return UNSPACED.test(characterBefore(text, at))
}

function characterBefore(text: string, at: number): string {
  const unit = text.charCodeAt(at - 1)
  return at >= 2 && unit >= 0xdc00 && unit <= 0xdfff ? text.slice(at - 2, at) : text.slice(Math.max(0, at - 1), at)
}

/** The longest part of a text, up to `upTo`, that can be drawn: it ends with a whole word, or in a table with a whole row. */
export function revealCut(text: string, upTo: number, isStreaming = false): number {
  if (upTo >= text.length && !isStreaming) return text.length
  let cut = Math.max(0, Math.min(upTo, text.length))
  while (cut > 0 && !endsWord(text, cut)) cut--
  return cut === 0 ? 0 : wholeRows(text, cut)
}

function wholeRows(text: string, cut: number): number {
  const lineStart = startOfLine(text, cut)
  if (!isTableLine(text, lineStart) || isInFence(text, lineStart)) return cut
  let top = lineStart
  let second: number | undefined
  while (top > 0) {
    const above = startOfLine(text, top - 1)
    if (!isTableLine(text, above)) break
    second = top
    top = above
  }
  // After the loop, `second` is the table's second line. The line with the cut isn't complete yet.
  const isGrid = second !== undefined && second < lineStart && TABLE_DIVIDER.test(lineAt(text, second))
  return isGrid ? lineStart : top
}

const startOfLine = (text: string, at: number) => (at === 0 ? 0 : text.lastIndexOf('\n', at - 1) + 1)
function isTableLine(text: string, start: number): boolean {
  const line = lineAt(text, start)
  return TABLE_LINE.test(line) || TABLE_DIVIDER.test(line)
}

/** Code contains no tables, so folder trees and columns of program output are shown as they arrive. */
function isInFence(text: string, lineStart: number): boolean {
  let marks: string | undefined
  for (const line of text.slice(0, lineStart).split('\n')) {
    const own = line.replace(LINE_MARKS, '')
    if (!marks) marks = fenceMarksOf(own)
    else if (endsFence(own, marks)) marks = undefined
  }
  return marks !== undefined
}
