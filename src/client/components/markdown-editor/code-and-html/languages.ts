import { LanguageDescription } from '@codemirror/language'
import { syntaxLanguages } from '../../../../shared/syntax-highlight.ts'
import { ALIASES } from '../../../../shared/syntax-highlight-names.ts'
import { FORMULA_LANGUAGE } from './code-block-schema.ts'

export interface LanguageEntry {
  name: string
  /** In lower case, its name among them. */
  alias: readonly string[]
}

/** What most code in documents is written in, in the order in which it is offered. */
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

/** Grammars by every word that a fence can ask for them with. */
export const editorLanguages: LanguageDescription[] = syntaxLanguages.map((known) => {
  const others = Object.keys(ALIASES).filter((word) => known.alias.includes(ALIASES[word]))
  const alias = [...new Set([...known.alias, ...known.extensions, ...others])]
  return LanguageDescription.of({ name: known.name, alias, extensions: known.extensions, load: () => known.load() })
})

/** What a fence can hold that is drawn as something else than code. */
const DRAWN: readonly LanguageEntry[] = [{ name: 'Mermaid', alias: ['mermaid', 'diagram'] }]

export const LANGUAGES: readonly LanguageEntry[] = [...syntaxLanguages.map(({ alias, name }) => ({ alias, name })), ...DRAWN]

const place = new Map(COMMON.map((name, index) => [name, index]))

/** The languages that answer to a query, the likeliest first; all of them for none. */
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

/** The word that a fence names a language with: other programs know it in small letters. */
export function fenceWordOf({ alias, name }: LanguageEntry): string {
  if (name === FORMULA_LANGUAGE) return name
  const word = name.toLowerCase()
  return /^[\w+#.-]+$/.test(word) ? word : (alias.find((other) => /^[\w+#.-]+$/.test(other)) ?? word.replaceAll(/\s+/g, '-'))
}
