import type { ScriptNode, WordNode } from 'just-bash'
import { visit, type WordPart } from './syntax.ts'

/** The text of a word up to what only turns out as the script runs. */
export type NamedWord = { text: string; isWhole: boolean }

/** No system has longer names. */
const MAY_BE_PATH = /^(?!.{4096})(?!.*[^/]{256})[^\n]+$/

/** All that may name a file or a folder, the values of variables and what commands inside others are given included. */
export function namedWords(script: ScriptNode, env: Readonly<Record<string, string>>): NamedWord[] {
  const words = new Map<string, NamedWord>()
  visit(script, (node) => {
    if (node['type'] !== 'Word' || !node['parts']) return
    const word = startOf((node as unknown as WordNode).parts, env)
    // `if=/some/file` and `--output=/some/file`
    for (const text of [word.text, word.text.replace(/^[\w-]+=/, '')])
      if (MAY_BE_PATH.test(text)) words.set(`${text}\0${word.isWhole}`, { ...word, text })
  })
  return [...words.values()]
}

function startOf(parts: readonly WordPart[], env: Readonly<Record<string, string>>): NamedWord {
  let text = ''
  for (const part of parts) {
    const known = part.type === 'DoubleQuoted' ? startOf(part.parts, env) : { text: valueOf(part, env), isWhole: true }
    if (known.text === undefined) return { text, isWhole: false }
    text += known.text
    if (!known.isWhole) return { text, isWhole: false }
  }
  return { text, isWhole: true }
}

function valueOf(part: WordPart, env: Readonly<Record<string, string>>): string | undefined {
  if (part.type === 'Literal' || part.type === 'SingleQuoted' || part.type === 'Escaped') return part.value
  if (part.type === 'TildeExpansion') return part.user ? undefined : env['HOME']
  return part.type === 'ParameterExpansion' && !part.operation ? env[part.parameter] : undefined
}
