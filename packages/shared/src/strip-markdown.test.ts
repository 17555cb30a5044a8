/*
 * Compares the exact output of `stripMarkdown` and `plainMessage` for short texts, then measures
 * how the time of `stripMarkdown` grows with the length of its input. The first two tables differ
 * in what survives: list marks, quote marks and addresses disappear from the one and stay in the
 * other.
 */
import { expect, test } from 'vitest'
import { growthOf, LINEAR_GROWTH } from './growth.fixture.ts'
import { plainMessage, stripMarkdown } from './strip-markdown.ts'

test.each([
  ['## Title', 'Title'],
  ['> said\n1. one\n2) two\n- three', 'said\none\ntwo\nthree'],
  ['![alt](a.png) [words](https://x.test)', ' words'],
  ['[![badge](b.svg)](https://x.test/a_(b)) [see [1]](u) [ref][1]', ' see [1] ref'],
  ['***all*** and **outer _inner_**', 'all and outer inner'],
  ['**bold *inner***', 'bold inner'],
  ['~~gone~~ *a*', 'gone a'],
  ['2 * 3 * 4, a lone *', '2 * 3 * 4, a lone *'],
  ['*not\nacross lines*', '*not\nacross lines*'],
  ['my_file_name.md, имя_файла_тут and _that_', 'my_file_name.md, имя_файла_тут and that'],
  ['a\n```js\nconst a = 1\n```\n', 'a\n\nconst a = 1\n\n'],
  ['---', ''],
  ['* * *', ''],
  ['run `npm test` and ``a b``', 'run npm test and a b'],
  ['  two spaces stay  ', '  two spaces stay  '],
])('%j is read as %j', (markdown, plain) => {
  expect(stripMarkdown(markdown)).toBe(plain)
})

test.each([
  ['Hello **Ann**,\n\n1. Ghent\n- *Bruges*\n\n> said', 'Hello Ann,\n\n1. Ghent\n- Bruges\n\n> said'],
  ['See **[the plan](https://x.test/_a_/b_(c) "Plan")**.', 'See the plan (https://x.test/_a_/b_(c)).'],
  ['[x.test/_a_](https://x.test/_a_), <https://x.test>, **https://x.test/*a***', 'x.test/_a_, https://x.test, https://x.test/*a*'],
  ['请看https://x.test/*a*b。*重要*', '请看https://x.test/*a*b。重要'],
  ['[Ann](mailto:ann@x.test) or [b@x.test](mailto:b@x.test), [notes](notes.md)', 'Ann (mailto:ann@x.test) or b@x.test, notes'],
])('a message of %j is sent as %j', (markdown, plain) => {
  expect(plainMessage(markdown)).toBe(plain)
})

// Repeated many times, unclosed openings such as `[a](` tempt a search to run to the end of the
// text from each of them, which would take quadratic time.
test.each([
  '[',
  '![',
  '[a](',
  '[a][',
  '*a ',
  '**a',
  '~~a',
  '_a ',
  '__a',
  '`',
  '`a\n',
  '\n',
  ' ',
  '-\n',
  '- - x\n',
  '#',
  '1',
  '> ',
  '*',
  '_',
])('%j takes time in proportion to its length', async (piece) => {
  // `repeat` rounds its count down: for a piece of 3 characters, a size of 1000 gives 333 repeats
  // and 999 characters.
  expect(await growthOf((size) => stripMarkdown(piece.repeat(size / piece.length)))).toBeLessThan(LINEAR_GROWTH)
})
