/** Replaces a range of a text with `insert`. */
export type TextEdit = { from: number; to: number; insert: string }

/** Returns the text after the edits. They must be in order, and their positions refer to the original text. */
export function applyTextEdits(text: string, edits: readonly TextEdit[]): string {
  let [edited, at] = ['', 0]
  for (const { from, insert, to } of edits) {
    if (from < at || to < from || to > text.length) throw new Error('These edits are not of this text')
    edited += text.slice(at, from) + insert
    at = to
  }
  return edited + text.slice(at)
}

/** The longest text that an editor opens for writing. Longer texts make typing slow, and saving after every pause. */
export const MAX_EDITABLE_CHARS = 5 * 1024 * 1024
