/*
 * Builds long or deeply nested Markdown, lets it arrive in random pieces and compares the drawn
 * result with the same text drawn at once. The first tests also count how many tree nodes are new
 * after each step, so a reading that is correct but parses a long block again from its beginning
 * fails too. The seeds fix both the cuts and the generated texts, so a failing case can be
 * repeated. The stages have to be loaded before any text is drawn.
 */
import type { Root, RootContent } from 'hast'
import { beforeAll, expect, test } from 'vitest'
import { loadStage } from '../pipeline/stages.ts'
import { arriving, drawn, drawnWhole, seeded } from './drawn-blocks.fixture.ts'

beforeAll(async () => {
  await Promise.all((['arriving', 'html', 'math'] as const).map(loadStage))
})

/**
 * The parts are joined without a separator, so each must end with its own line break.
 */
const many = (part: (index: number) => string) => Array.from({ length: 150 }, (_, index) => part(index)).join('')

test.each([
  ['list', many((index) => `- **Stop ${index}**\n  - the coach waits\n  - \`€ ${index}\`\n`)],
  ['list of dates', many((index) => `${(index % 28) + 1}. **Stop ${index}**\n    - the coach waits\n    - \`€ ${index}\`\n`)],
  ['list in an item', `1. The tour\n${many((index) => `   - **Stop ${index}**\n     1. the coach waits\n`)}`],
  ['list with space in it', many((index) => `- Stop ${index}\n\n  The coach waits.\n\n  - at the school\n\n`)],
  ['table', `| Stop | Price |\n| --- | --- |\n${many((index) => `| **Ghent** ${index} | € ${index}<br>each |\n`)}`],
  ['quote', many((index) => `> The coach *${index}* was late.\n>\n`)],
])('of a long %s that is arriving, only the end is parsed and drawn again', (_, text) => {
  // Nodes are compared as objects. A node that was parsed again counts as new, even if its content
  // is equal.
  let known = new Set<RootContent>()
  let most = 0
  const reading = arriving(text, seeded(3), ({ tree }) => {
    const nodes = new Set(tree ? nodesOf(tree) : [])
    // The beginning decides the kind of block, so it may change everything.
    if (known.size > 100) most = Math.max(most, nodes.difference(known).size)
    known = nodes
  })
  // Makes the next limit meaningful: with more than 900 nodes at the end, drawing everything again
  // would far exceed 200.
  expect(known.size).toBeGreaterThan(900)
  expect(most).toBeLessThan(200)
  expect(drawn(reading)).toBe(drawnWhole(text))
})

const nodesOf = (node: Root | RootContent): RootContent[] =>
  'children' in node ? node.children.flatMap((child) => [child, ...nodesOf(child)]) : []

test('a number that starts an item in the middle of a paragraph is parsed as in the whole text', () => {
  // Both `2.` and `3.` directly follow a bullet, below a line with text. `openEndOf` must not cut
  // there.
  const text = '- Stops\n  - 2. then Ghent\n\n    for lunch\n  - Bruges\n  - Ostend\n  - 3. home\n'
  for (let seed = 1; seed <= 20; seed++) expect(drawn(arriving(text, seeded(seed)))).toBe(drawnWhole(text))
})

test('nested blocks have the same result as the whole text, wherever they were cut', { timeout: 60_000 }, () => {
  for (let seed = 1; seed <= 60; seed++) {
    // One generator first writes the text and then cuts it, so the seed alone determines the case.
    const random = seeded(seed * 7919)
    const text = nestedBlocks(random)
    expect(drawn(arriving(text, random))).toBe(drawnWhole(text))
  }
})

/** Nested lists, quotes, tables and code, as irregular as models write them. */
function nestedBlocks(random: () => number): string {
  // Repeated values raise their odds: `pick('', '', '', '[ ] ')` gives a checkbox one time in
  // four.
  const pick = <Value>(...values: Value[]): Value => values[Math.floor(random() * values.length)]
  const times = <Value>(most: number, make: (index: number) => Value) =>
    Array.from({ length: 1 + Math.floor(random() * most) }, (_, at) => make(at))
  const words = () =>
    times(4, () => pick('coach', '**two seats**', '`code`', '€ 12', 'a<br>b', '[l](http://a.b)', '2. then', '<kbd>K</kbd>')).join(' ')
  const blocks = (depth: number) => times(3, (index) => [...(index ? [''] : []), ...block(depth)]).flat()
  const item = (mark: string, depth: number) => {
    const lines = [
      pick('', '', '', '[ ] ') + words(),
      ...pick([], [], [''], ['', words(), '']),
      ...(random() < 0.4 ? block(depth + 1) : []),
    ]
    // Later lines are indented by the width of the marker, 2 for `- ` and 4 for `28. `, so they
    // stay in the item. Empty lines get no spaces.
    return lines.map((line, index) => (index ? line && ' '.repeat(mark.length) + line : mark + line))
  }
  const block = (depth: number): string[] => {
    // Below depth 3 there are only words, which ends the recursion through items and quotes.
    switch (depth > 3 ? 'words' : pick('words', 'list', 'list', 'list', 'table', 'quote', 'code')) {
      case 'words':
        return times(2, words)
      case 'code':
        return ['```ts', ...pick([], ['a', '', '  b'], ['- x', '> y']), '```']
      case 'table':
        return ['| a | b |', '|---|:-:|', ...times(5, () => `| ${words()} | ${words()} |`)]
      case 'quote':
        return blocks(depth + 1).map((line) => `> ${line}`.trimEnd())
      default: {
        const [sign, space, inset] = [pick('-', '*', '1.', 'dates'), pick(' ', ' ', '  '), pick('', '', ' ')]
        // Drawn again for each item, so the numbers of a list of dates may jump, as in 5, 1, 28.
        const mark = () => (sign === 'dates' ? `${pick(1, 1, 2, 5, 28)}.` : sign)
        const isSpaced = random() < 0.3
        const items = times(6, (index) => [...(index && isSpaced ? [''] : []), ...item(mark() + space, depth)])
        return items.flat().map((line) => line && inset + line)
      }
    }
  }
  return blocks(0).join('\n')
}
