import { z } from 'zod'

/** Replaces a range of a text with `insert`. */
export const TextEditSchema = z.object({ from: z.int().min(0), to: z.int().min(0), insert: z.string() })
export type TextEdit = z.infer<typeof TextEditSchema>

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

/** The part that differs between two texts, without their common beginning and end. */
export function changedStretch(before: string, after: string): TextEdit {
  const shorter = Math.min(before.length, after.length)
  let from = 0
  while (from < shorter && before.charCodeAt(from) === after.charCodeAt(from)) from++
  let end = 0
  while (end < shorter - from && before.charCodeAt(before.length - 1 - end) === after.charCodeAt(after.length - 1 - end)) end++
  return { from, to: before.length - end, insert: after.slice(from, after.length - end) }
}
