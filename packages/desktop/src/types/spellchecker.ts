/** The browser's spellchecker. The browser doesn't reveal which words it underlines, or how it would correct them. */
export type Spellchecker = {
  /** The languages, by the browser's own names for its dictionaries. A word that is right in one of them counts as right. */
  readonly languages: readonly string[]
  /** The folder of the dictionaries that the browser has downloaded, each named after its language: "de-DE-3-0.bdic". */
  readonly dictionaries: string
  /** The file with the words that the person added: one in each line, and a checksum at the end. */
  readonly ownWords: string
  /** Adds a word to the person's own, so that it is never underlined again. Missing if the browser lets only the person do that. */
  addWord?: ((word: string) => Promise<void>) | undefined
}
