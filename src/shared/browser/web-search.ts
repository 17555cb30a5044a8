const SEARCH = 'https://duckduckgo.com/?q='

/** The built-in browser's search engine: its results for a text, and its suggestions while the person types. */
export const webSearchUrl = (words: string): string => `${SEARCH}${encodeURIComponent(words)}`
export const isWebSearch = (url: string): boolean => url.startsWith(SEARCH)
export const searchSuggestionsUrl = (words: string): string => `https://duckduckgo.com/ac/?type=list&q=${encodeURIComponent(words)}`

export const LONGEST_SUGGESTION = 200

const FEWEST_CHARACTERS = 2
const MOST_CHARACTERS = 100
/** Longer words are keys and tokens. */
const LONGEST_WORD = 40
/** Matches a path, a scheme, or a single word with characters that only occur in addresses and account names. */
const ADDRESS_OR_PATH = /^(?:[~/\\"']|[a-z][a-z\d+.-]*:)|:\/\/|^\S*[/\\@=]\S*$/i

/**
 * Whether a text may be sent to the search engine before the person has submitted it. Never true if it might be an address, a path or a
 * key.
 */
export function maySuggestFor(typed: string): boolean {
  const words = typed.trim()
  if (words.length < FEWEST_CHARACTERS || words.length > MOST_CHARACTERS || ADDRESS_OR_PATH.test(words)) return false
  return words.split(/\s+/).every((word) => word.length <= LONGEST_WORD)
}
