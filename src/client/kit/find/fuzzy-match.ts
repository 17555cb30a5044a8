import { boundedFuzzy, fuzzyPlaces, joinFuzzyFields } from './bounded-fuzzy.ts'

/** An item that a search found, with the matched ranges in its first field, which is the one that rows show. */
export type FuzzyMatch<Item> = {
  item: Item
  ranges?: readonly number[]
  /** It contains only some of the words, so it may not be what the person looks for. */
  isPartial?: true
}
type FieldsOf<Item> = (item: Item) => readonly string[]

/** With more matches than this, the words are too short to rank them usefully. Only the first ones are ranked, in their original order. */
const MOST_RANKED = 1000
/** Limits the cost if somebody pastes a long text into a search. Nobody types this much. */
const MOST_LETTERS = 200
/** How many words are searched for separately if no item contains them all. */
const MOST_SINGLE_TERMS = 8
const SHORTEST_SINGLE_TERM = 3
/** These words may occur in any name, so they don't help to find one. */
const SMALL_WORDS = new Set(
  'about and are but can for from has her his how into its not our that the their this was what with you your'.split(' '),
)

const matcher = boundedFuzzy()

/**
 * Returns the items that contain all the words, best first. Always pass the same function as `fieldsOf`, since its results are cached with
 * the items.
 */
export const fuzzyMatch = <Item extends object>(items: readonly Item[], fieldsOf: FieldsOf<Item>, words: string, most?: number) =>
  marked(ranked(items, fieldsOf, words).slice(0, most), fieldsOf)

/**
 * Returns the items that contain all the words in this order. If there are none, returns those that contain any of them, the ones with the
 * most words first.
 */
export function nameMatch<Item extends object>(
  items: readonly Item[],
  fieldsOf: FieldsOf<Item>,
  words: string,
  most?: number,
): FuzzyMatch<Item>[] {
  const all = ranked(items, fieldsOf, words)
  const terms = words.slice(0, MOST_LETTERS).split(/\s+/)
  const long = terms
    .filter((term) => term.length >= SHORTEST_SINGLE_TERM && !SMALL_WORDS.has(term.toLowerCase()))
    .slice(0, MOST_SINGLE_TERMS)
  if (all.length || terms.length < 2) return marked(all.slice(0, most), fieldsOf)
  const found = new Map<Item, { match: Ranked<Item>; terms: number }>()
  for (const term of long) {
    for (const match of ranked(items, fieldsOf, term)) {
      const before = found.get(match.item)
      if (before) before.terms++
      else found.set(match.item, { match, terms: 1 })
    }
  }
  const byTerms = Array.from(found.values()).toSorted((one, other) => other.terms - one.terms)
  const best = byTerms.slice(0, most)
  const matches = best.map(({ match }) => match)
  // It may hold all the words, in another order.
  const needed = terms.filter((term) => term && !SMALL_WORDS.has(term.toLowerCase())).length
  return marked(matches, fieldsOf).map((match, place) => (best[place].terms === needed ? match : { ...match, isPartial: true }))
}

/** `ranges` are positions in the joined text of all the item's fields. */
type Ranked<Item> = { item: Item; ranges: readonly number[] }

function ranked<Item extends object>(items: readonly Item[], fieldsOf: FieldsOf<Item>, words: string): Ranked<Item>[] {
  if (!items.length) return []
  const needle = words.slice(0, MOST_LETTERS)
  const texts = textsOf(items, fieldsOf)
  return fuzzyPlaces(matcher, texts, needle, MOST_RANKED).map(({ place, ranges }) => ({ item: items[place], ranges }))
}

const marked = <Item>(matches: readonly Ranked<Item>[], fieldsOf: FieldsOf<Item>): FuzzyMatch<Item>[] =>
  matches.map(({ item, ranges }) => {
    const [own] = joinFuzzyFields(fieldsOf(item)).splitRanges(ranges)
    return { item, ...(own && { ranges: own }) }
  })

type Texts = { fieldsOf: unknown; texts: string[] }
const joined = new WeakMap<readonly object[], Texts>()

/** Returns the searchable texts of a list. They are cached, since a search runs again with each typed letter. */
function textsOf<Item extends object>(items: readonly Item[], fieldsOf: FieldsOf<Item>): string[] {
  const kept = joined.get(items)
  if (kept?.fieldsOf === fieldsOf) return kept.texts
  const texts = items.map((item) => joinFuzzyFields(fieldsOf(item)).haystack)
  joined.set(items, { fieldsOf, texts })
  return texts
}
