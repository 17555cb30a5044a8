/*
 * Checks that dollarFormulas rewrites bracketed formulas, leaves lookalikes in code, links and
 * plain text alone, never takes back text while streaming, and stays fast on unclosed brackets.
 */
import { expect, test } from 'vitest'
import { dollarFormulas } from './backslash-formulas.ts'

// Formulas that touch get a space between them, because the closing and opening dollars would
// otherwise run together as four.
test.each([
  ['So \\(x^2\\) and \\( y \\).', 'So $$x^2$$ and $$y$$.'],
  ['H\\(_2\\)\\(O\\)', 'H$$_2$$ $$O$$'],
  ['\\[ E = mc^2 \\]', '$$\nE = mc^2\n$$'],
  ['So:\n\\[\na\n= b\n\n+ c \\\\[2pt]\n\\]\nThen.', 'So:\n$$\na\n= b\n\n+ c \\\\[2pt]\n$$\nThen.'],
  ['> 1. a\n>    \\[\n>    x\n>    \\]', '> 1. a\n>    $$\n>    x\n>    $$'],
])('the formulas in %j are drawn', (text, dollars) => {
  expect(dollarFormulas(text)).toBe(dollars)
})

test.each([
  'In code, `\\(x\\)` and ``a ` \\(b\\)`` stay.',
  '```js\n/\\(a\\)/\n```',
  '[Songs](https://a.example/Song_\\(folk\\)) and https://a.example/Song_\\(folk\\)',
  '- \\[ \\] Book the bus \\[1\\]',
  '$$\\text{\\(x\\)}$$ and \\\\(x\\\\)',
  'An open \\(x\n\nand \\[ y',
])('%j stays as it is', (text) => {
  expect(dollarFormulas(text)).toBe(text)
})

test('while a text arrives, it only ever grows, and no half formula is in it', () => {
  const text = 'Use `\\(` or \\(x_1\\) here.\n\n\\[\na + b\n\\]\n\n```\n\\(c\\)\n```\n\nThe end.'
  let before = ''
  // Tries every prefix, so the text is also cut between a backslash and its bracket. Each result
  // must begin with the one before it.
  for (let end = 1; end <= text.length; end++) {
    const now = dollarFormulas(text.slice(0, end), true)
    expect(now.startsWith(before)).toBe(true)
    before = now
  }
  expect(before).toBe(dollarFormulas(text))
})

// Each mark is repeated 20,000 times without a match, which would take very long if every opening
// searched to the end.
test('brackets that never close cost little', () => {
  const started = performance.now()
  for (const mark of ['\\(', '\\[\n', '`\\(``', '$$\\(', '](\\(']) dollarFormulas(mark.repeat(20_000), true)
  expect(performance.now() - started).toBeLessThan(2000)
})
