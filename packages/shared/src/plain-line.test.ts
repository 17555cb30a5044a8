/*
 * Checks which words are left of a line of Markdown, given the next line where a table's header
 * depends on it, and that long runs of one piece of markup don't slow this down out of proportion.
 */
import { expect, test } from 'vitest'
import { growthOf, LINEAR_GROWTH } from './growth.fixture.ts'
import { plainLine } from './plain-line.ts'

test.each([
  ['| Model | Price |', '', 'Model · Price'],
  ['Model | **Price**', '--- | ---:', 'Model · Price'],
  ['|a|b\\|c|', '', 'a · b|c'],
  ['ls | sort', 'and more', 'ls | sort'],
  ['| --- | --- |', '', ''],
  ['<div align="center">', '', ''],
  ['Press <kbd>Ctrl</kbd>, then `Vec<T>`', '', 'Press Ctrl, then Vec<T>'],
  ['- [x] Book **the coach**[^1]', '', 'Book the coach'],
  ['It costs \\$5&nbsp;each', '', 'It costs $5 each'],
  ['See <https://hostel.example/a>', '', 'See https://hostel.example/a'],
  ['$$x^2$$ is even', '', 'x^2 is even'],
  ['***', '', ''],
  ['<!-- for the app -->', '', ''],
])('%j before %j is read as %j', (line, next, words) => {
  expect(plainLine(line, next)).toBe(words)
})

test.each(['|', '| ', '-', '- ', ' ', '<a ', '[^', '$$', '\\', '&', '<http:'])(
  '%j takes time in proportion to its length',
  async (piece) => {
    for (const start of ['a', '>']) {
      // Dividing by the piece's length keeps the text at about `size` characters for each piece,
      // so growth is measured against length and not against the number of repeats.
      expect(await growthOf((size) => plainLine(`${start}${piece.repeat(size / piece.length)}b`))).toBeLessThan(LINEAR_GROWTH)
    }
  },
)
