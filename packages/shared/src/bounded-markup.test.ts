import { expect, test } from 'vitest'
import { boundMarkup, readBounded, withMarks } from './bounded-markup.ts'
import { growthOf, LINEAR_GROWTH } from './growth.fixture.ts'

test.each([
  ['a rule of many marks', '- '.repeat(60).trim()],
  ['a quote of ten levels', `${'> '.repeat(10)}said`],
  ['a table with many marks', `| a | b |\n| - | - |\n${'| **1** | `2` |\n'.repeat(400)}`],
  ['a list with many marks', '- **a** [b](c)\n'.repeat(400)],
  ['long paragraphs with links', `${'See [the plan](a.md) and *this*. '.repeat(90)}\n\n`.repeat(9)],
  ['a paragraph of signs that are no marks', `\\[1. ${'snake\\_case \\[x\\] \\* '.repeat(600)}`],
  ['HTML on many lines', `<table>\n${'<tr><td>1</td><td>2</td></tr>\n'.repeat(400)}</table>`],
])('%s is read as it was written', (_, text) => {
  expect(boundMarkup(text)).toBe(text)
})

test.each([
  ['deep quotes', '> '.repeat(300)],
  ['deep lists', `${'1. - '.repeat(300)}x`],
  ['dense marks', '*a_ '.repeat(3000)],
  ['thousands of backslashes', '\\* \\\\'.repeat(3000)],
  ['an open bracket before many words', `[${'word '.repeat(3000)}`],
  ['code with many marks', `\`\`\`\n${'a_b_c = "*" & x[1]\n'.repeat(600)}\`\`\`\nafter`],
])('%s keep their positions and their text', (_, text) => {
  const bounded = boundMarkup(text)
  expect(bounded).not.toBe(text)
  expect(bounded).toHaveLength(text.length)
  expect(withMarks(bounded)).toBe(text)
  expect(readBounded(text, (value) => ({ children: [{ value }] }))).toEqual({ children: [{ value: text }] })
})

test('the fence after a lot of code still closes it', () => {
  const text = `\`\`\`\n${'a_b_c = "*" & x[1]\n'.repeat(600)}\`\`\`\n**after**`
  expect(boundMarkup(text)).toMatch(/```\n\*\*after\*\*$/)
})

test.each(['> ', '- ', '1. ', ' ', '[', '*a_ ', '*a_\n', '`', '~', '\n', '[a] '])(
  'bounding %j takes time in proportion to its length',
  async (piece) => {
    expect(await growthOf((size) => boundMarkup(piece.repeat(size / piece.length)))).toBeLessThan(LINEAR_GROWTH)
  },
)
