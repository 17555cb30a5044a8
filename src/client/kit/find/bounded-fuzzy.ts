import { foldMarks, foldText, placesIn } from '@tesselwick/shared/folding.ts'
import UFuzzy from '@leeoniya/ufuzzy'

/** With more terms than this, the search is exact, since the cost of fuzzy matching grows with each term. */
const MOST_FUZZY_TERMS = 4
/**
 * Only the start of a longer term is matched loosely, and the whole term must occur as typed. The cost grows with the square of its length.
 */
const LONGEST_FUZZY_TERM = 30
/** A character that occurs in no searched text. */
const SEPARATOR = '\u001F'

/** Finds words in every script, not only in Latin. */
const EVERY_SCRIPT: UFuzzy.Options = {
  unicode: true,
  interSplit: "[^\\p{L}\\p{M}\\d']+",
  intraSplit: '\\p{Ll}\\p{Lu}',
  intraBound: '\\p{L}\\d|\\d\\p{L}|\\p{Ll}\\p{Lu}',
  intraChars: "[\\p{L}\\p{M}\\d']",
  intraContr: "'\\p{L}{1,2}\\b",
}

type BoundedFuzzy = {
  /** The indexes of the matching texts, or null if the search contains no word. */
  filter(haystack: string[], needle: string): number[] | null
  info(places: number[], haystack: string[], needle: string): UFuzzy.Info
  sort(info: UFuzzy.Info, haystack: string[], needle: string): number[]
}

/**
 * Creates a fuzzy matcher whose cost stays limited, however many and however long the search terms are. It searches texts of
 * `joinFuzzyFields`, or others without accents.
 */
export function boundedFuzzy(options?: UFuzzy.Options): BoundedFuzzy {
  // The library's patterns for all scripts take long to compile, so this waits until the first search.
  let made: UFuzzy | undefined
  const matcher = () => (made ??= new UFuzzy({ ...EVERY_SCRIPT, ...options }))
  const parted = (typed: string) => {
    const needle = foldMarks(typed)
    const terms = matcher().split(needle)
    const isLoose = (term: string, index: number) => index < MOST_FUZZY_TERMS && term.length <= LONGEST_FUZZY_TERM
    if (terms.every(isLoose)) return { head: needle, rest: [] }
    const head = terms.slice(0, MOST_FUZZY_TERMS).map((term) => term.slice(0, LONGEST_FUZZY_TERM))
    return { head: head.join(' '), rest: terms.filter((term, index) => !isLoose(term, index)).map(foldText) }
  }
  return {
    filter(haystack, needle) {
      const { head, rest } = parted(needle)
      const found = matcher().filter(haystack, head)
      return found && (rest.length ? found.filter((place) => rest.every((term) => foldText(haystack[place]).includes(term))) : found)
    },
    info: (places, haystack, needle) => matcher().info(places, haystack, parted(needle).head),
    sort: (info, haystack, needle) => matcher().sort(info, haystack, parted(needle).head),
  }
}

/** Returns the matching texts, best first: the index of each, and the matched ranges. Only the first `most` matches are ranked. */
export function fuzzyPlaces(matcher: BoundedFuzzy, texts: string[], needle: string, most?: number): { place: number; ranges: number[] }[] {
  const found = matcher.filter(texts, needle)?.slice(0, most)
  if (!found?.length) return []
  const info = matcher.info(found, texts, needle)
  return matcher.sort(info, texts, needle).map((order) => ({ place: info.idx[order], ranges: info.ranges[order] }))
}

/** Joins several fields into one text to search, without accents. Also returns how to split the matched ranges by field again. */
export function joinFuzzyFields(fields: readonly string[]) {
  const folded = fields.map(foldMarks)
  const haystack = folded.join(SEPARATOR)
  const splitRanges = (ranges: readonly number[] | null | undefined): (number[] | undefined)[] => {
    let start = 0
    return fields.map((field, index) => {
      const { length } = folded[index]
      const own = rangesWithin(ranges, start, length)
      start += length + 1
      if (!own?.length) return undefined
      const { endOf, startOf } = placesIn(field)
      return own.map((place, at) => (at % 2 ? endOf(place) : startOf(place)))
    })
  }
  return { haystack, splitRanges }
}

/** Returns the parts of ranges that are within a piece of the text, relative to the start of that piece. */
export function rangesWithin(ranges: readonly number[] | null | undefined, start: number, length: number): number[] | undefined {
  if (!ranges) return undefined
  const own: number[] = []
  for (let index = 0; index < ranges.length; index += 2) {
    const [from, to] = [Math.max(ranges[index] - start, 0), Math.min(ranges[index + 1] - start, length)]
    if (from < to) own.push(from, to)
  }
  return own
}
