/** A stretch of a text, and what stands there instead. */
export type TextEdit = { from: number; to: number; insert: string }

/** The text after its edits, which are in their order and all place themselves in the text before. */
export function applyTextEdits(text: string, edits: readonly TextEdit[]): string {
  let [edited, at] = ['', 0]
  for (const { from, insert, to } of edits) {
    if (from < at || to < from || to > text.length) throw new Error('These edits are not of this text')
    edited += text.slice(at, from) + insert
    at = to
  }
  return edited + text.slice(at)
}

/** What an editor opens for writing. Longer texts are slow to type in, and to save after every pause. */
export const MAX_EDITABLE_CHARS = 5 * 1024 * 1024
