/** Leads from the places of a folded text to those of the original: from where a match starts, and from where it ends. */
export type Places = { startOf: (place: number) => number; endOf: (place: number) => number }

export type Folding = {
  /** A text as searches compare it: without case and accents, and with one kind of apostrophe, quotation mark, hyphen and blank. */
  foldText: (text: string) => string
  /** The same in its own case. */
  foldMarks: (text: string) => string
  /** The places of both in the original. A letter can become two or none, and accents can be stored apart from their letters. */
  placesIn: (text: string) => Places
}

/**
 * How all searches compare letters. Pages of the built-in browser get this function as text, so it may use nothing from outside itself.
 */
export function createFolding(): Folding {
  const ASCII = /^[\0-\x7F]*$/
  /** Accents of European letters, and the vowel points of Hebrew and Arabic. The marks of other scripts make other letters. */
  const POINTS =
    /[\u0300-\u036F\u0591-\u05BD\u05BF\u05C1\u05C2\u05C4\u05C5\u05C7\u0610-\u061A\u064B-\u065F\u0670\u06D6-\u06DC\u06DF-\u06E4\u06E7\u06E8\u06EA-\u06ED]+/g
  /** All letters and signs that are folded, in few ranges, which hold some others, too. */
  const FOLDED =
    /[\u0300-\u036F\u0591-\u05C7\u0610-\u061A\u064B-\u065F\u0670\u06D6-\u06ED\u00A0-\u02FF\u0384-\u03D4\u0400-\u040E\u0419\u0439\u0450-\u045E\u0476\u0477\u04C1-\u04F9\u05F3\u05F4\u0622-\u0626\u06C0-\u06D3\u1680\u1E00-\u206F\u2126-\u22ED\u3000\uFB1D-\uFB4E\uFE63\uFF02-\uFF0D]/g
  /** Searches fold the texts of ten thousand chats at once, which have few different letters. */
  const known = new Map<string, string>()
  const foldLetter = (letter: string): string => {
    const before = known.get(letter)
    if (before !== undefined) return before
    const folded = letter
      .normalize('NFD')
      .replace(POINTS, '')
      .normalize()
      .replace(/[‘’‚‛′´ʹʼ׳＇]/, "'")
      .replace(/[“”„‟″«»״＂]/, '"')
      .replace(/[‐-―−־﹣－]/, '-')
      .replace(/[\u00A0\u1680\u2000-\u200A\u202F\u205F\u3000]/, ' ')
      .replace('ς', 'σ')
    known.set(letter, folded)
    return folded
  }
  const foldMarks = (text: string): string => (ASCII.test(text) ? text : text.normalize().replace(FOLDED, foldLetter))
  // In this order, because some letters become one with an accent in lower case.
  const foldText = (text: string): string => foldMarks(text.toLowerCase())

  /** A letter with its marks. Korean syllables may also be stored in parts. */
  const LETTERS = /\P{M}[\p{M}\u1160-\u11FF]*|\p{M}+/gu
  const SAME: Places = { startOf: (place) => place, endOf: (place) => place }
  const placesIn = (text: string): Places => {
    if (ASCII.test(text) || (text.normalize() === text && text.search(POINTS) < 0)) return SAME
    const starts: number[] = []
    const ends: number[] = []
    for (const { 0: letter, index } of text.matchAll(LETTERS)) {
      const { length } = foldMarks(letter)
      const isSame = length === letter.length
      for (let at = 0; at < length; at++) {
        starts.push(isSame ? index + at : index)
        ends.push(isSame ? index + at + 1 : index + letter.length)
      }
    }
    return { startOf: (place) => starts[place] ?? text.length, endOf: (place) => (place > 0 ? (ends[place - 1] ?? text.length) : 0) }
  }
  return { foldText, placesIn, foldMarks }
}

export const { foldText, placesIn, foldMarks } = createFolding()
