import { foldText } from '@tesselwick/shared/folding.ts'

/** How well a name fits the words: 0 if it is what was typed, up to 3. Undefined if it doesn't hold all of the words. */
export type NameFit = 0 | 1 | 2 | 3

type NameSearch = {
  /** For a folded text. Also true for a text that holds the words in several names. */
  mayHold: (folded: string) => boolean
  /** For a folded name. */
  fitOf: (folded: string) => NameFit | undefined
}

/** Finds names that hold all the words, in any order. */
export function nameSearch(words: string): NameSearch {
  const typed = foldText(words.trim())
  const terms = typed.split(/\s+/).filter(Boolean)
  const mayHold = (folded: string) => terms.every((term) => folded.includes(term))
  return {
    mayHold,
    fitOf(folded) {
      if (!mayHold(folded)) return undefined
      if (folded.startsWith(typed)) return folded.length === typed.length || folded.lastIndexOf('.') === typed.length ? 0 : 1
      return terms.every((term) => isWordStart(folded, term)) ? 2 : 3
    },
  }
}

function isWordStart(folded: string, term: string): boolean {
  for (let at = folded.indexOf(term); at >= 0; at = folded.indexOf(term, at + 1))
    if (at === 0 || /[^\p{L}\p{M}\p{N}]/u.test(folded[at - 1])) return true
  return false
}
