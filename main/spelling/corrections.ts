export type Dictionary = {
  /** Such as "de" or "en-US". */
  language: string
  isRight: (word: string) => boolean
  /** The likeliest first. */
  suggestions: (word: string) => string[]
}

/** As many as the browser itself would offer. */
const MOST = 5

/** What may have been meant by a word. Nothing for one that is right in one of the languages, or written in the letters of none. */
export function correctionsOf(word: string, dictionaries: readonly Dictionary[], ownWords: ReadonlySet<string>): string[] | undefined {
  const plain = word.replaceAll('’', "'")
  const able = dictionaries.filter(({ language }) => lettersOf(language).test(plain))
  const isOwn = [word, plain].some((one) => ownWords.has(one) || ownWords.has(one.toLowerCase()))
  if (!able.length || isOwn || able.some(({ isRight }) => isRight(plain))) return undefined
  const lists = able.map((dictionary) => suggestionsOf(plain, dictionary))
  // Which of them the person writes in, nobody knows: each language has its first word before any has its second.
  const inTurn = Array.from({ length: MOST }, (_, rank) => lists.flatMap((list) => list.slice(rank, rank + 1))).flat()
  const written = word === plain ? inTurn : inTurn.map((one) => one.replaceAll("'", '’'))
  return [...new Set(written)].slice(0, MOST)
}

/** For a rarer slip, Hunspell may pass over the likeliest: letters that changed places, and a left out apostrophe. */
function suggestionsOf(word: string, { isRight, suggestions }: Dictionary): string[] {
  const found = suggestions(word)
  const swapped = Array.from(word.slice(1), (letter, at) => word.slice(0, at) + letter + word[at] + word.slice(at + 2)).filter(isRight)
  const likeliest = [...swapped, ...found.filter((one) => one.replaceAll("'", '') === word)]
  // Halves of compounds are no words, and "a lot" needs no "a-lot" beside it.
  const others = found.filter((one) => !/^-|-$/.test(one) && !(one.includes('-') && found.includes(one.replaceAll('-', ' '))))
  return [...new Set([...likeliest, ...others])]
}

function lettersOf(language: string): RegExp {
  const { script = 'Latn' } = new Intl.Locale(language).maximize()
  // Korean also has Chinese letters, which no dictionary spells.
  return new RegExp(`\\p{Script=${script === 'Kore' ? 'Hang' : script}}`, 'u')
}
