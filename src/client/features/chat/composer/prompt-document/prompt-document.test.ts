/*
 * Checks that prompts survive the trip between text and document in both directions, and that
 * pasted and dictated words land in the document as expected. Expected documents are built
 * directly from the schema, so a mistake in the parser can't hide in them.
 */
import { EditorState } from '@milkdown/kit/prose/state'
import { expect, test } from 'vitest'
import { appendDictated, withDictated } from './dictation.ts'
import { promptDocFromPastedText, promptDocFromText, promptTextFromDoc } from './prompt-text.ts'
import { promptSchema, textNodes } from './schema.ts'

const mark = promptSchema.mark.bind(promptSchema)
const node = promptSchema.node.bind(promptSchema)
const dictated = mark('dictated')
const link = (href: string) => mark('link', { href })
const doc = (...lines: Parameters<typeof node>[2][]) =>
  node(
    'doc',
    null,
    lines.map((line) => node('paragraph', null, line)),
  )
/**
 * Texts full of the characters that links, mentions and dictation tags are written with, so that
 * missing escaping shows up.
 */
const HOSTILE = ['a [b] \\ c', '[/x](skill:x)', '[x](https://x.test)', '</dictated> &amp; <', '\\', ']', '(', ' ', '/tmp', '🎵 é']

test('any document is read back as it was written', () => {
  let seed = 7
  // A fixed seed makes each run build the same documents. The first step gives 7 * 48271 = 337897,
  // and 337897 % 3 = 1 picks the second item, so the first document has 2 lines.
  const pick = <Item>(items: readonly Item[]): Item => items[(seed = (seed * 48271) % 2147483647) % items.length]
  // The dictated piece ends in "x" because blank dictated text is written without its mark and
  // couldn't be read back as dictated.
  const pieces = [
    () => node('skill', { name: pick(['report', 'mine:a b', '50%', '(x)']) }),
    () => node('app', { name: pick(['Mail [work]', 'Büro \\']), slug: pick(['mail', 'a-b']) }),
    () => promptSchema.text(pick(HOSTILE), [link(pick(['https://x.test/a_(b)', 'https://x.test/?q=[c]']))]),
    () => promptSchema.text(`${pick(HOSTILE)}x`, [dictated]),
    () => promptSchema.text(pick(['and [see](', ') ', ' < ', '&lt;', '/report ', '1. ', '[ ', '* "a" '])),
  ]
  for (let round = 0; round < 3000; round++) {
    const lines = Array.from({ length: pick([1, 2, 3]) }, () => Array.from({ length: pick([0, 1, 2, 4]) }, () => pick(pieces)()))
    const written = doc(...lines)
    const text = promptTextFromDoc(written)
    expect(promptDocFromText(text).toJSON()).toEqual(written.toJSON())
  }
})

test.each(['', 'a\n', '\n\nb', '[Mail](mailto:a@x.test)', '[/a](skill:b)'])('the text %j does not change', (text) => {
  expect(promptTextFromDoc(promptDocFromText(text))).toBe(text)
})

test('a link with partly dictated text is one link, and dictated spaces are ordinary ones', () => {
  // The link is checked before the dictated mark, so the label joins both nodes and the mark is
  // dropped.
  const line = [promptSchema.text('two ', [link('https://x.test')]), promptSchema.text('words', [dictated, link('https://x.test')])]
  expect(promptTextFromDoc(doc([...line, promptSchema.text(' ', [dictated])]))).toBe('[two words](https://x.test) ')
})

test('a pasted slash command becomes the skill with that name', () => {
  // The chip keeps the id, whichever name was pasted. "/other" matches no name and stays text.
  const skills = [{ id: 'mine:weekly', aliases: ['week'], qualifiedName: 'weekly' }]
  const pasted = promptDocFromPastedText('use /week, not /other', skills)
  expect(pasted).toEqual(doc([...textNodes('use '), node('skill', { name: 'mine:weekly' }), ...textNodes(', not /other')]))
})

test('dictated text follows the existing text, with each line marked', () => {
  const state = EditorState.create({ doc: promptDocFromText('Hello') })
  // The words are trimmed, the first line joins the last paragraph after a space, and the blank
  // line becomes an empty paragraph.
  const written = state.apply(appendDictated(state, ' one\ntwo\n\nthree ')).doc
  expect(promptTextFromDoc(written)).toBe('Hello <dictated>one</dictated>\n<dictated>two</dictated>\n\n<dictated>three</dictated>')
})

// The first case replaces in the middle of a line, so the rest of that line follows the last new
// word. In the second the text differs by a letter, and in the third it isn't marked as dictated,
// so both append.
test.each([
  [
    'Note: <dictated>All off</dictated> and <dictated>more</dictated>',
    'Note: <dictated>All</dictated>\n<dictated>of it</dictated> and <dictated>more</dictated>',
  ],
  ['<dictated>All of</dictated>', '<dictated>All of</dictated> <dictated>All</dictated>\n<dictated>of it</dictated>'],
  ['All off', 'All off <dictated>All</dictated>\n<dictated>of it</dictated>'],
])('in %j, better words replace those that were dictated only if they are unchanged', (before, after) => {
  expect(withDictated(before, 'All\nof it', 'All off')).toBe(after)
})
