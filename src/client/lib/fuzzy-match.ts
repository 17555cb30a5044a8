import { boundedFuzzy, fuzzyPlaces, joinFuzzyFields } from './bounded-fuzzy.ts'

/** An item that a search found, with where its first field matched: the one that a row shows. */
export type FuzzyMatch<Item> = { item: Item; ranges?: readonly number[] }
type FieldsOf<Item> = (item: Item) => readonly string[]

/** Beyond these, words are too short to tell one match from another: the first ones are ranked, in the order given. */
const MOST_RANKED = 1000
/** Nobody looks for more; it bounds what a long text costs that was pasted into a search. */
const MOST_LETTERS = 200
/** How many words are looked for one by one when no item has them all. */
const MOST_SINGLE_TERMS = 8
const SHORTEST_SINGLE_TERM = 3
/** They stand in any name, and tell none from another. */
const SMALL_WORDS = new Set(
  'about and are but can for from has her his how into its not our that the their this was what with you your'.split(' '),
)

const matcher = boundedFuzzy()

/**
 * The items that hold all the words, best first. `fieldsOf` is to be the same function each time: what it gave is kept with the items.
 */
export const fuzzyMatch = <Item extends object>(items: readonly Item[], fieldsOf: FieldsOf<Item>, words: string, most?: number) =>
  marked(ranked(items, fieldsOf, words).slice(0, most), fieldsOf)

/** The items that hold all the words, or else those that hold any of them, with the most of them first. */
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
  const matches = byTerms.slice(0, most).map(({ match }) => match)
  return marked(matches, fieldsOf)
}

/** `ranges` in the text of all the item's fields. */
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

/** The texts of a list, which are searched again with each letter that is typed. */
function textsOf<Item extends object>(items: readonly Item[], fieldsOf: FieldsOf<Item>): string[] {
  const kept = joined.get(items)
  if (kept?.fieldsOf === fieldsOf) return kept.texts
  const texts = items.map((item) => joinFuzzyFields(fieldsOf(item)).haystack)
  joined.set(items, { fieldsOf, texts })
  return texts
}
