import { removedTextPlaceholder } from '@tesselwick/shared/chat-words.ts'

/**
 * Replaces a text that is left out of a report. Gives its length and, if that helps, its kind. The code that redacts reports writes these
 * marks, and the code that displays reports finds them again.
 */
export function sizeMark(characters: number, label?: SizeLabel): string {
  return label ? `<${label}, ${characters} chars>` : removedTextPlaceholder(characters)
}

/** Returns the mark for a value that isn't a text. */
export function valueMark(value: unknown): string {
  if (typeof value === 'string') return sizeMark(value.length)
  return Array.isArray(value) ? `<list, ${value.length} items>` : `<${value === null ? 'null' : typeof value}>`
}

const SIZE_LABELS = ['other chat', 'message', 'chat title', 'memory'] as const
export type SizeLabel = (typeof SIZE_LABELS)[number]

/** Matches all marks in a text. */
export const SIZE_MARKS = new RegExp(
  String.raw`<(?:(?:${SIZE_LABELS.join('|')}), )?\d+ chars>|<list, \d+ items>|<(?:null|number|boolean|object|undefined)>`,
  'g',
)
