/** What the browser underlines words by. Which ones it underlines, and what it would write in their place, it tells nobody. */
export type Spellchecker = {
  /** By the browser's own names for its dictionaries. A word that is right in one of them is right. */
  readonly languages: readonly string[]
  /** Where it keeps the dictionaries that it has fetched, each named for its language: "de-DE-3-0.bdic". */
  readonly dictionaries: string
  /** The words that the person added: one in each line, and the file's checksum at the end. */
  readonly ownWords: string
  /** Takes the underline from the word, for good. Missing where the browser lets nobody but the person do so. */
  addWord?: ((word: string) => Promise<void>) | undefined
}
