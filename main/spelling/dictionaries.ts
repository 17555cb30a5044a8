import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Spellchecker } from '@tesselwick/desktop/types/spellchecker.ts'
import { createHunspellFromStrings } from 'hunspell-wasm'
import { readBrowserDictionary, type DictionaryText } from './browser-dictionary.ts'
import type { Dictionary } from './corrections.ts'

export type SpellingPlaces = Pick<Spellchecker, 'dictionaries' | 'languages' | 'ownWords'>

/** English is written with "ise" and with "ize" outside America. */
const OWN = { american: ['dictionary-en'], english: ['dictionary-en-gb', 'dictionary-en'] }

/**
 * Those that the browser checks with. Where it has none for English, since it could not fetch it or has the system check, our own stand
 * in. While one of the person's languages has none, the browser underlines nothing, and nothing can be said of a word.
 */
export async function openDictionaries(places: SpellingPlaces, files: readonly string[]): Promise<Dictionary[]> {
  // What the browser checks in where nobody told it.
  const languages = places.languages.length ? places.languages : ['en-US']
  const sources = new Map<string, string>()
  for (const language of languages) {
    const file = fileOf(language, files)
    const own = language === 'en-US' ? OWN.american : language.startsWith('en') ? OWN.english : []
    const found = file === undefined ? own : [path.join(places.dictionaries, file)]
    if (!found.length) return []
    for (const source of found) if (!sources.has(source)) sources.set(source, language)
  }
  return Promise.all(
    Array.from(sources, async ([source, language]) => {
      const { affixes, words } = await (source.endsWith('.bdic') ? readFile(source).then(readBrowserDictionary) : readOwn(source))
      const hunspell = await createHunspellFromStrings(affixes, words)
      return { language, isRight: (word) => hunspell.testSpelling(word), suggestions: (word) => hunspell.getSpellingSuggestions(word) }
    }),
  )
}

async function readOwn(name: string): Promise<DictionaryText> {
  const { aff, dic } = (await (name === 'dictionary-en' ? import('dictionary-en') : import('dictionary-en-gb'))).default
  const [affixes, words] = [aff, dic].map((bytes) => new TextDecoder().decode(bytes))
  return { affixes, words }
}

/** "de-DE-3-0.bdic" is that of "de", and "es-ES-3-0.bdic" that of "es", whatever else there is for Spanish. */
export function fileOf(language: string, files: readonly string[]): string | undefined {
  const named = (tag: string) => files.find((file) => file.replace(/(?:-\d+){2}\.bdic$/, '') === tag)
  return (
    named(language) ??
    named(`${language}-${language.toUpperCase()}`) ??
    (language.includes('-') ? undefined : files.find((file) => file.startsWith(`${language}-`) && file.endsWith('.bdic')))
  )
}

/** The browser writes them down as soon as the person adds one. */
export async function readOwnWords(file: string): Promise<Set<string>> {
  const text = await readFile(file, 'utf8').catch(() => '') // There is none before the first word.
  return new Set(text.split('\n').filter((line) => line && !line.startsWith('checksum_v1 = ')))
}
