import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { findAround } from '../../base/files/found-by-identity.ts'
import { identityOf } from '../../base/files/identity.ts'
import { PUT_ASIDE_MS } from '../renamed-places.ts'

/** Programs that rename a text and then write it anew do both at once. What was written earlier is a copy, or another text. */
const JUST_NOW_MS = 10_000

/**
 * Finds the next version of a text whose file no longer exists: a program may have renamed it and written it anew, as `mv` and `sed -i` do.
 * Returns undefined if it has stayed at its path, or isn't found beside it.
 */
export async function findNextVersion(at: string, text: string, read: (at: string) => Promise<string>): Promise<string | undefined> {
  const isIt = async (place: string) => isNextVersion(text, await read(place).catch(() => ''))
  const since = Date.now() - JUST_NOW_MS
  const isNew = async (place: string) => ((await identityOf(place).catch(() => null))?.file?.written ?? 0) > since
  const look = async () =>
    (await isIt(at))
      ? undefined
      : findAround({ was: at }, async (place) => path.extname(place) === path.extname(at) && (await isNew(place)) && isIt(place))
  const found = await look()
  if (found === undefined) return undefined
  // It may be on its way to the text's own place.
  await pause(PUT_ASIDE_MS)
  return found === (await look()) ? found : undefined
}

/** Whether one of two texts has half of the other's phrases: much may be unsaved. Only looks at the beginnings of long texts. */
export function isNextVersion(text: string, next: string): boolean {
  const [phrases, there] = [text, next].map(phrasesOf)
  let kept = 0
  for (const phrase of phrases) kept += Number(there.has(phrase))
  return kept > 0 && kept * 2 >= Math.min(phrases.size, there.size)
}

const MOST_LETTERS = 200_000
/** Single words are in most texts of a language. */
const PHRASE_WORDS = 3

function phrasesOf(text: string): Set<string> {
  const words = text.slice(0, MOST_LETTERS).match(/[\p{L}\p{N}]+/gu) ?? []
  return new Set(words.map((_, at) => words.slice(at, at + PHRASE_WORDS).join(' ')))
}
