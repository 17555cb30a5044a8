/*
 * Checks that edits to the visible text of a page change its HTML source only where needed. Source
 * text is split into letters, its white space is collapsed, and edits are made at visible
 * positions. The results are compared both as shown text and as source, since either can be wrong
 * while the other is right. Fixed cases come first, then random typing.
 */
import { seededRandom } from '@tesselwick/shared/seeded-random.ts'
import { parseFragment } from 'parse5'
import { expect, test } from 'vitest'
import { drawBlanks, lettersOf, markCaret, shownText, sourceText, replaceLetters } from './letters.ts'

const drawn = (source: string) => drawBlanks([lettersOf(source)])[0]
/**
 * Reads the source with an HTML parser. A second node would mean that some of the text had turned
 * into markup.
 */
const readBack = (source: string) => {
  const [text, ...more] = parseFragment(source).childNodes
  expect(more).toEqual([])
  return text && 'value' in text ? text.value : ''
}

test.each([
  ['\n  Two\r\n   words \n', 'Two words'],
  ['AT&amp;T &lt;b&gt; &#x1F600; &foo; a&nbsp;b', 'AT&T <b> 😀 &foo; a\u00A0b'],
  ['&ampere &notit; &semi;', '&ere ¬it; ;'],
  ['  \n ', ''],
])('%j shows %j, and every letter knows its source', (source, shown) => {
  expect(shownText(drawn(source))).toBe(shown)
  expect(sourceText(drawn(source))).toBe(source)
})

test.each([
  ['\n  One  ', 'One '],
  ['\n  ', ''],
  ['One \n two', 'One two'],
])('the space at the end of %j is shown while the person types there', (source, shown) => {
  const letters = lettersOf(source)
  // The place counts source characters. The empty letter put there makes `drawBlanks` forget the
  // space before it, so the end of the line can't hide that space.
  markCaret(letters, source.startsWith('One') ? 4 : source.length)
  expect(shownText(drawBlanks([letters])[0])).toBe(shown)
})

// A bare `&` or `<` is escaped only once the new text would give it a meaning: `lt;` typed after
// `&` would otherwise show `<`.
test.each([
  ['a & b', 2, 3, 'lt;', 'a lt; b'],
  ['a &', 3, 3, 'lt;', 'a &amp;lt;'],
  ['a < b', 3, 4, '', 'a &lt;b'],
  ['a &amp b', 3, 3, ';', 'a &amp;; b'],
  ['\n  one\n  two\n', 7, 7, '!', '\n  one\n  two!\n'],
  ['\n  one\n', 0, 3, 'A', '\n  A\n'],
])('typing into %j changes no other letter', (source, from, to, insert, after) => {
  const { edit, letters } = replaceLetters(drawn(source), { from, to, insert })
  expect(sourceText(letters)).toBe(after)
  // The returned edit must lead to the same source as the returned letters, as a caller may apply
  // either one.
  expect(source.slice(0, edit.from) + edit.insert + source.slice(edit.to)).toBe(after)
})

test('a line break that is typed in a preformatted text is written as the others there', () => {
  // The letters skip `drawBlanks` here, so their line breaks stay visible.
  const typed = (source: string) => replaceLetters(lettersOf(source), { from: 1, to: 1, insert: '\n' }).edit.insert
  expect([typed('a\r\nb'), typed('a\nb')]).toEqual(['\r\n', '\n'])
})

test('whatever is typed, the source matches the screen', () => {
  const random = seededRandom(3)
  const upTo = (most: number) => Math.floor(random() * (most + 1))
  const pieces = [
    '&',
    '<',
    'amp',
    ';',
    'lt',
    '#6',
    '5',
    '&copy',
    '&nbsp;',
    '&lt;',
    ' ',
    '\r\n  ',
    'word',
    '😀',
    '/',
    'é',
    '>',
    '&#x41;',
    '!',
  ]
  const words = (most: number) => Array.from({ length: upTo(most) }, () => pieces[upTo(pieces.length - 1)]).join('')
  // Escapes each `<` that would begin a tag or comment, and leaves the others bare so that later
  // typing can run into them.
  const asText = (text: string) => text.replace(/<(?=[a-z/!?])/gi, '&lt;')
  for (let round = 0; round < 400; round++) {
    let source = asText(words(12))
    let letters = drawn(source)
    let screen = shownText(letters)
    for (let count = 0; count < 12; count++) {
      const [one, other] = [upTo(screen.length), upTo(screen.length)]
      // An emoji takes two UTF-16 units, so a position between them moves back by one.
      const cut = (at: number) => (/[\uDC00-\uDFFF]/.test(screen[at] ?? '') ? at - 1 : at)
      const edit = { from: cut(Math.min(one, other)), to: cut(Math.max(one, other)), insert: words(2).replace(/\s+/g, ' ') }
      // Two times out of three, nothing is selected and the text is only inserted.
      if (upTo(2)) edit.to = edit.from
      screen = screen.slice(0, edit.from) + edit.insert + screen.slice(edit.to)
      const typed = replaceLetters(letters, edit)
      letters = typed.letters
      source = source.slice(0, typed.edit.from) + typed.edit.insert + source.slice(typed.edit.to)
      expect(shownText(letters)).toBe(screen)
      expect(sourceText(letters)).toBe(source)
      // Blanks are left out because the source keeps white space that the screen collapses.
      expect(readBack(source).replace(/[ \n\r]+/g, '')).toBe(screen.replace(/[ \n\r]+/g, ''))
    }
  }
})
