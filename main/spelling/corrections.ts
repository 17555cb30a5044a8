export type Dictionary = {
  /** For example "de" or "en-US". */
  language: string
  isRight: (word: string) => boolean
  /** Likeliest first. */
  suggestions: (word: string) => string[]
}

/** As many as the browser itself offers. */
const MOST = 5

/** Suggestions for a misspelled word. Undefined if it is correct in one of the languages, or uses none of their alphabets. */
export function spellingCorrectionsFor(
  word: string,
  dictionaries: readonly Dictionary[],
  ownWords: ReadonlySet<string>,
): string[] | undefined {
  const plain = word.replaceAll('’', "'")
  const able = dictionaries.filter(({ language }) => lettersOf(language).test(plain))
  const isOwn = [word, plain].some((one) => ownWords.has(one) || ownWords.has(one.toLowerCase()))
  if (!able.length || isOwn || able.some(({ isRight }) => isRight(plain))) return undefined
  const lists = able.map((dictionary) => suggestionsOf(plain, dictionary))
  // The language that the person is writing in isn't known, so take each language's first suggestion before any second one.
  const inTurn = Array.from({ length: MOST }, (_, rank) => lists.flatMap((list) => list.slice(rank, rank + 1))).flat()
  const written = word === plain ? inTurn : inTurn.map((one) => one.replaceAll("'", '’'))
  return [...new Set(written)].slice(0, MOST)
}

/** Puts likely corrections first that Hunspell may miss for rarer mistakes: swapped letters and a missing apostrophe. */
function suggestionsOf(word: string, { isRight, suggestions }: Dictionary): string[] {
  const found = suggestions(word)
  const swapped = Array.from(word.slice(1), (letter, at) => word.slice(0, at) + letter + word[at] + word.slice(at + 2)).filter(isRight)
  const likeliest = [...swapped, ...found.filter((one) => one.replaceAll("'", '') === word)]
  // Leaves out halves of compounds, and "a-lot" if "a lot" is there.
  const others = found.filter((one) => !/^-|-$/.test(one) && !(one.includes('-') && found.includes(one.replaceAll('-', ' '))))
  return [...new Set([...likeliest, ...others])]
}

function lettersOf(language: string): RegExp {
  const { script = 'Latn' } = new Intl.Locale(language).maximize()
  // Only Hangul counts as Korean here, since dictionaries don't contain its Chinese characters.
  return new RegExp(`\\p{Script=${script === 'Kore' ? 'Hang' : script}}`, 'u')
}
