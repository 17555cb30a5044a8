import type { WordNode } from 'just-bash'

export type WordPart = WordNode['parts'][number]

export const literal = (value: string): WordNode => ({ type: 'Word', parts: [{ type: 'Literal', value }] })

/** The text of a word, without its quotes. Undefined if any part of it is only known when the script runs. */
export function literalTextOf(word: WordNode | null): string | undefined {
  if (!word) return undefined
  const texts = word.parts.map((part): string | undefined => {
    if (part.type === 'Literal' || part.type === 'SingleQuoted' || part.type === 'Escaped') return part.value
    // The command `[`, which the parser takes for the start of a pattern.
    if (part.type === 'Glob' && part.pattern === '[') return part.pattern
    return part.type === 'DoubleQuoted' ? literalTextOf({ type: 'Word', parts: part.parts }) : undefined
  })
  return texts.includes(undefined) ? undefined : texts.join('')
}

/** Returns a check for whether a text contains one of these names as a separate word. */
export function mentionsAnyOf(names: readonly string[]): (text: string) => boolean {
  const spelled = names.map((name) => name.replace(/[^\w-]/g, '\\$&')).join('|')
  const pattern = new RegExp(`(?<![\\w./-])(?:${spelled})(?![\\w./-])`)
  return (text) => names.length > 0 && pattern.test(text)
}
