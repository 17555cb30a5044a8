const SEARCH = 'https://duckduckgo.com/?q='

/** The search engine of the built-in browser: what it finds for words, and what it offers while they are typed. */
export const webSearchUrl = (words: string): string => `${SEARCH}${encodeURIComponent(words)}`
export const isWebSearch = (url: string): boolean => url.startsWith(SEARCH)
export const searchSuggestionsUrl = (words: string): string => `https://duckduckgo.com/ac/?type=list&q=${encodeURIComponent(words)}`

export const LONGEST_SUGGESTION = 200

const FEWEST_CHARACTERS = 2
const MOST_CHARACTERS = 100
/** Longer ones are keys and tokens. */
const LONGEST_WORD = 40
/** A path, a scheme, or one word with what only addresses and names of accounts hold. */
const ADDRESS_OR_PATH = /^(?:[~/\\"']|[a-z][a-z\d+.-]*:)|:\/\/|^\S*[/\\@=]\S*$/i

/** Whether words may be told to the search engine before the person has sent them: never what may be an address, a path or a key. */
export function maySuggestFor(typed: string): boolean {
  const words = typed.trim()
  if (words.length < FEWEST_CHARACTERS || words.length > MOST_CHARACTERS || ADDRESS_OR_PATH.test(words)) return false
  return words.split(/\s+/).every((word) => word.length <= LONGEST_WORD)
}
