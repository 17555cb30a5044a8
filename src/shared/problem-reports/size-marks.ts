import { countOfWords } from '@tesselwick/shared/chat-words.ts'

/**
 * What stands in a report where a text was left out: its length, and, where that helps, what it was. The one who redacts writes these
 * marks, and the one who shows a report finds them again, so both use this file.
 */
export function sizeMark(characters: number, label?: SizeLabel): string {
  return label ? `<${label}, ${characters} chars>` : countOfWords(characters)
}

/** The mark of a value that is no text. */
export function valueMark(value: unknown): string {
  if (typeof value === 'string') return sizeMark(value.length)
  return Array.isArray(value) ? `<list, ${value.length} items>` : `<${value === null ? 'null' : typeof value}>`
}

const SIZE_LABELS = ['other chat', 'message', 'chat title', 'memory'] as const
export type SizeLabel = (typeof SIZE_LABELS)[number]

/** Every mark in a text. */
export const SIZE_MARKS = new RegExp(
  String.raw`<(?:(?:${SIZE_LABELS.join('|')}), )?\d+ chars>|<list, \d+ items>|<(?:null|number|boolean|object|undefined)>`,
  'g',
)
