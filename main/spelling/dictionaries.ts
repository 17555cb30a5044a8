import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Spellchecker } from '@tesselwick/desktop/types/spellchecker.ts'
import { createHunspellFromStrings } from 'hunspell-wasm'
import { readBrowserDictionary, type DictionaryText } from './browser-dictionary.ts'
import type { Dictionary } from './corrections.ts'

export type SpellingPlaces = Pick<Spellchecker, 'dictionaries' | 'languages' | 'ownWords'>

/** Outside America, both "ise" and "ize" are correct English. */
const OWN = { american: ['dictionary-en'], english: ['dictionary-en-gb', 'dictionary-en'] }

/**
 * Opens the dictionaries that the browser uses. If it has none for English, because it couldn't fetch one or the system checks spelling,
 * the app's own are used. If one of the person's languages has no dictionary, the browser underlines nothing, and no word can be judged.
 */
export async function openDictionaries(places: SpellingPlaces, files: readonly string[]): Promise<Dictionary[]> {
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

/** "de-DE-3-0.bdic" belongs to "de", and "es-ES-3-0.bdic" to "es", even if there are other files for Spanish. */
export function fileOf(language: string, files: readonly string[]): string | undefined {
  const named = (tag: string) => files.find((file) => file.replace(/(?:-\d+){2}\.bdic$/, '') === tag)
  return (
    named(language) ??
    named(`${language}-${language.toUpperCase()}`) ??
    (language.includes('-') ? undefined : files.find((file) => file.startsWith(`${language}-`) && file.endsWith('.bdic')))
  )
}

/** The browser writes this file as soon as the person adds a word. */
export async function readOwnWords(file: string): Promise<Set<string>> {
  const text = await readFile(file, 'utf8').catch(() => '') // The file doesn't exist before the first word.
  return new Set(text.split('\n').filter((line) => line && !line.startsWith('checksum_v1 = ')))
}
