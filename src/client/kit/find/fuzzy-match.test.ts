/*
 * Checks the fuzzy search at two levels: `fuzzyMatch` and `nameMatch` on pages with a shown title
 * and a hidden address, and the bounded matcher below them on plain texts. Ranges are flat lists
 * of start and end positions, with the end not included. Two tests also limit the time that very
 * long input may take.
 */
import { workedMs } from '@tesselwick/shared/growth.fixture.ts'
import { expect, test } from 'vitest'
import { boundedFuzzy, fuzzyPlaces, joinFuzzyFields, rangesWithin } from './bounded-fuzzy.ts'
import { fuzzyMatch, nameMatch } from './fuzzy-match.ts'

type Page = { title: string; address: string }
/**
 * The title comes first, since ranges are only returned for the first field. All tests share this
 * one function because the joined texts are cached for it.
 */
const fields = ({ address, title }: Page) => [title, address]
const page = (title: string, address = ''): Page => ({ title, address })
const titles = (found: { item: Page }[]) => found.map(({ item }) => item.title)

test('a row is found by what it shows, with the letters marked, and by hidden text', () => {
  const pages = [page('Coach hire', 'ghent.example/coaches'), page('Train times', 'rail.example')]
  expect(fuzzyMatch(pages, fields, 'hire')).toEqual([{ item: pages[0], ranges: [6, 10] }])
  // Only the address matches, so there is nothing to mark in the title.
  expect(fuzzyMatch(pages, fields, 'ghent')).toEqual([{ item: pages[0] }])
  expect(fuzzyMatch(pages, fields, 'harbour')).toEqual([])
  expect(fuzzyMatch([], fields, 'hire')).toEqual([])
})

test('a name is found without its accents, which are marked with their letters', () => {
  const pages = [page('Für Müller'.normalize('NFD')), page('O’Neill')]
  // Stored apart, each accent takes a position of its own: "M" is at 5 and the last "r" at 11, so
  // the range ends at 12.
  expect(fuzzyMatch(pages, fields, 'muller')).toEqual([{ item: pages[0], ranges: [5, 12] }])
  expect(fuzzyMatch(pages, fields, "o'neill")).toEqual([{ item: pages[1], ranges: [0, 7] }])
})

test('words of every script are found', () => {
  const pages = [page('Résumé für München'), page('Планы на лето'), page('旅行の計画'), page('यात्रा की योजना')]
  const found = ['münchen', 'лето', '旅行', 'योजना'].map((words) => titles(fuzzyMatch(pages, fields, words)))
  // Each query must find its own page and no other.
  expect(found).toEqual(pages.map(({ title }) => [title]))
})

test.each([
  ['all words in their order', 'ghent budget', ['Ghent coach, budget']],
  ['any of them, those with more of them first', 'budget ghent', ['Ghent coach, budget', 'Budget', 'Ghent']],
  ['the one that is long enough to be looked for by itself', 'budget xy', ['Budget', 'Ghent coach, budget']],
  ['none by the small ones among them', 'the budget for xylophones', ['Budget', 'Ghent coach, budget']],
  ['nothing by small ones alone', 'for the xy', []],
])('words find %s', (_, words, expected) => {
  // The last title contains "the" and "for", so it would turn up if small words were searched for.
  const pages = [page('Ghent'), page('Ghent coach, budget'), page('Budget'), page('Other, for them')]
  expect(titles(nameMatch(pages, fields, words))).toEqual(expected)
})

test('a name that has all the words is a whole match, in whatever order they are typed', () => {
  const pages = [page('Letter about the lamp'), page('Letter to the landlord')]
  const whole = (words: string) => titles(nameMatch(pages, fields, words).filter(({ isPartial }) => !isPartial))
  // "the" is not counted among the needed words, so two of two are found. "xy" is counted but too
  // short to be searched for, which leaves two of three, and "lamp bill" has one of two.
  expect(['lamp letter', 'the lamp letter', 'lamp letter xy', 'lamp bill'].map(whole)).toEqual([[pages[0].title], [pages[0].title], [], []])
})

test('a long search text takes no longer than a short one', () => {
  const pages = Array.from({ length: 10_000 }, (_, number) => page(`Plans for trip ${number}`))
  const timed = (words: string) => {
    const began = workedMs()
    nameMatch(pages, fields, words)
    return workedMs() - began
  }
  // The first call fills the cache of joined texts for this list, so the next one measures the
  // search alone.
  timed('warm')
  // These are 300,000 letters, of which only the first 200 are used.
  expect(timed('harbour master '.repeat(20_000))).toBeLessThan(2000)
})

test('a long word takes no longer than a short one, and is found exactly', () => {
  const matcher = boundedFuzzy({ intraMode: 1 })
  const word = 'Donaudampfschifffahrtsgesellschaft'
  // The 300 other texts come first, so the word's own text is at place 300.
  const texts = [...Array.from({ length: 300 }, (_, number) => `Setting ${number} of a window's colours`), `The ${word}’s ship`]
  const found = (words: string) => fuzzyPlaces(matcher, texts, words).map(({ place }) => place)
  // With two more letters than the text has, the word must not be found.
  expect([found(word.toLowerCase()), found(`${word} ship`), found(`${word}en`)]).toEqual([[300], [300], []])
  const began = workedMs()
  // This is one word of 2000 letters, close to the "Setting" that most of the texts begin with.
  found('settings'.repeat(250))
  expect(workedMs() - began).toBeLessThan(500)
})

test('only the first of many words are matched loosely, and the others must occur as typed', () => {
  const texts = ['Plan the trip to Ghent with the Choir']
  const matches = (words: string) => boundedFuzzy().filter(texts, words)?.length
  // The last word is found in another case, but one extra letter is enough to lose the match.
  expect([matches('plan trip to ghent CHOIR'), matches('plan trip to ghent choirs')]).toEqual([1, 0])
})

test('a match across two fields is divided between them', () => {
  const { haystack, splitRanges } = joinFuzzyFields(['Ghent', 'coach'])
  // One separator makes the length 11, and the second field starts at 6. The range from 3 to 8
  // therefore becomes 3 to 5 in the first field and 0 to 2 in the second. A field without a match
  // gets undefined.
  expect([haystack.length, splitRanges([3, 8]), splitRanges([0, 2]), splitRanges([])]).toEqual([
    11,
    [
      [3, 5],
      [0, 2],
    ],
    [[0, 2], undefined],
    [undefined, undefined],
  ])
  // Having no ranges at all gives undefined, while ranges that lie outside the part give an empty
  // list.
  expect([rangesWithin(null, 0, 5), rangesWithin([0, 2], 3, 4)]).toEqual([undefined, []])
})
