import { readdir } from 'node:fs/promises'
import { spellingCorrectionsFor, type Dictionary } from './corrections.ts'
import { openDictionaries, readOwnWords, type SpellingPlaces } from './dictionaries.ts'

let held: { key: string; opened: Promise<Dictionary[]> } | undefined

/** The browser may fetch a dictionary at any time, and takes a while to write it. */
async function dictionariesIn(places: SpellingPlaces): Promise<Dictionary[]> {
  const files = await readdir(places.dictionaries).catch(() => []) // The browser hasn't fetched any dictionary yet.
  const key = JSON.stringify([places, files])
  if (held?.key !== key) held = { key, opened: openDictionaries(places, files) }
  try {
    return await held.opened
  } catch (error) {
    held = undefined
    throw error
  }
}

/** The jobs of the process that `spelling.ts` starts. */
export const SPELLING_JOBS = {
  async prepare(places: SpellingPlaces): Promise<void> {
    // The first word takes several times as long as later ones, so look one up in advance.
    for (const { suggestions } of await dictionariesIn(places)) suggestions('speling')
  },
  async correct({ places, word }: { places: SpellingPlaces; word: string }): Promise<string[] | undefined> {
    return spellingCorrectionsFor(word, await dictionariesIn(places), await readOwnWords(places.ownWords))
  },
}
