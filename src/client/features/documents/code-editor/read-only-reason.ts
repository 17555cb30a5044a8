/*
 * Checks a text's total length, then NUL characters, then line length, and returns the message for
 * the first check that fails.
 */
import { MAX_EDITABLE_CHARS } from '../../../../shared/text-edits.ts'

export const MAX_EDITABLE_LINE = 1_000_000

/** Why a text can't be edited, for the note above it. */
export function readOnlyReason(text: string): string | undefined {
  if (text.length > MAX_EDITABLE_CHARS) return 'This file is too large to edit here, so it opens read only.'
  if (text.includes('\0')) return 'This file has bytes that are not text, so it opens read only.'
  if (hasLineOver(MAX_EDITABLE_LINE, text)) return 'This file has very long lines, so it opens read only.'
  return undefined
}

export function hasLineOver(most: number, text: string): boolean {
  // Stops once the rest is no longer than `most`, since no line in it can then exceed the limit.
  for (let from = 0; text.length - from > most;) {
    const end = text.indexOf('\n', from)
    if ((end < 0 ? text.length : end) - from > most) return true
    from = end + 1
  }
  return false
}
