import { LanguageDescription } from '@codemirror/language'
import { syntaxLanguages } from '../../../../../shared/syntax-highlight.ts'
import { ALIASES } from '../../../../../shared/syntax-highlight-names.ts'
import { FORMULA_LANGUAGE } from './code-block-schema.ts'

export interface LanguageEntry {
  name: string
  /** In lower case, including the language's own name. */
  alias: readonly string[]
}

/** The most common languages in documents, in the order in which they are offered. */
const COMMON = [
  'JavaScript',
  'TypeScript',
  'Python',
  'Shell',
  'JSON',
  'YAML',
  'HTML',
  'CSS',
  'SQL',
  'Markdown',
  'Java',
  'C',
  'C++',
  'C#',
  'Go',
  'Rust',
]

/** The grammars, by every name that a fence can use for them. */
export const editorLanguages: LanguageDescription[] = syntaxLanguages.map((known) => {
  const others = Object.keys(ALIASES).filter((word) => known.alias.includes(ALIASES[word]))
  const alias = [...new Set([...known.alias, ...known.extensions, ...others])]
  return LanguageDescription.of({ name: known.name, alias, extensions: known.extensions, load: () => known.load() })
})

/** Fences that are shown as something other than code. */
const DRAWN: readonly LanguageEntry[] = [{ name: 'Mermaid', alias: ['mermaid', 'diagram'] }]

export const LANGUAGES: readonly LanguageEntry[] = [...syntaxLanguages.map(({ alias, name }) => ({ alias, name })), ...DRAWN]

const place = new Map(COMMON.map((name, index) => [name, index]))

/** The languages that match a query, best first. An empty query returns all of them. */
export function rank(query: string, languages: readonly LanguageEntry[] = LANGUAGES): LanguageEntry[] {
  const asked = query.trim().toLowerCase()
  const commonPlace = ({ name }: LanguageEntry) => place.get(name) ?? COMMON.length
  if (!asked) return languages.toSorted((a, b) => commonPlace(a) - commonPlace(b) || a.name.localeCompare(b.name))
  const valueOf = (language: LanguageEntry): number | undefined => {
    const words = [language.name.toLowerCase(), ...language.alias]
    const score = [(word: string) => word === asked, (word: string) => word.startsWith(asked), (word: string) => word.includes(asked)]
      .map((fits) => words.some(fits))
      .indexOf(true)
    return score < 0 ? undefined : score * 100 + (place.has(language.name) ? 0 : 50) + language.name.length / 100
  }
  return languages
    .flatMap((language) => {
      const value = valueOf(language)
      return value === undefined ? [] : [{ language, value }]
    })
    .toSorted((a, b) => a.value - b.value)
    .map(({ language }) => language)
}

/** The name of a language as a fence writes it, in lower case because other programs expect that. */
export function fenceWordOf({ alias, name }: LanguageEntry): string {
  if (name === FORMULA_LANGUAGE) return name
  const word = name.toLowerCase()
  return /^[\w+#.-]+$/.test(word) ? word : (alias.find((other) => /^[\w+#.-]+$/.test(other)) ?? word.replaceAll(/\s+/g, '-'))
}
