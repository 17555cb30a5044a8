/*
 * Compares texts in their folded form, then checks that places in that form lead back to the
 * original text, first through `wordRanges` and then letter by letter.
 */
import { expect, test } from 'vitest'
import { foldMarks, foldText, placesIn } from './folding.ts'
import { wordRanges } from './word-ranges.ts'

test.each([
  ['MÜLLER', 'muller'],
  ['Müller'.normalize('NFD'), 'muller'],
  ['O’Neill', "o'neill"],
  ['„Zug“ – 12 Uhr', '"zug" - 12 uhr'],
  ['İstanbul', 'istanbul'],
  ['ΟΔΌΣ', 'οδος'],
  ['שָׁלוֹם', 'שלום'],
  ['كِتَاب', 'كتاب'],
  ['צה״ל', 'צה"ל'],
])('searches take %j for %j', (one, other) => {
  expect(foldText(one)).toBe(foldText(other))
})

test.each([
  ['パン', 'ハン'],
  ['की', 'क'],
  ['ที่', 'ท'],
])('the marks of %j are part of its letters', (one, other) => {
  expect(foldText(one)).not.toBe(foldText(other))
  // Marks stored apart must be composed again, or the same word would fold in two ways.
  expect(foldText(one.normalize('NFD'))).toBe(foldText(one))
})

test.each([
  ['stored apart', 'Für Müller, für'.normalize('NFD'), 'muller'],
  ['at the end', 'Menü'.normalize('NFD'), 'menu'],
  ['that become two', 'क़लम और पेन', 'पेन'],
  ['with vowel points', 'אמר שָׁלוֹם לכולם', 'שלום'],
  ['of Korean in parts', '안녕 한글'.normalize('NFD'), '한글'],
])('a match is marked where it stands in a text with letters %s', (_name, text, search) => {
  const [start, end] = wordRanges(text, search) ?? []
  // Lengths can differ: "Menü" in NFD takes five code units and "menu" four, so both sides are
  // folded first.
  expect(foldText(text.slice(start, end))).toBe(foldText(search))
  expect(text.slice(0, start)).toMatch(/^$|\s$/)
  expect(text.slice(end)).toMatch(/^$|^[\s,]/)
})

test('every letter is folded whole, and has its place', () => {
  const wrong: string[] = []
  for (let code = 0; code < 0x1_00_00; code++) {
    // Surrogates are only halves of a character.
    if (code >= 0xd8_00 && code < 0xe0_00) continue
    const letter = String.fromCodePoint(code)
    const folded = foldText(letter)
    // A letter that folds to nothing has length 0, and `endOf(0)` is 0.
    const isPlaced = placesIn(letter).endOf(folded.length) === (folded ? letter.length : 0)
    const isWhole = foldText(folded) === folded && !/[\u0300-\u036F\u064B-\u065F]/.test(folded.normalize('NFD'))
    // `placesIn` measures with `foldMarks`, so lower case must not change the length, or later
    // places would shift.
    if (!isPlaced || !isWhole || foldMarks(letter).length !== folded.length) wrong.push(code.toString(16))
  }
  expect(wrong).toEqual([])
})
