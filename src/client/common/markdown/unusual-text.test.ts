/*
 * Checks that extreme Markdown gives trees of limited depth, in time proportional to its length,
 * and in blocks that stay the same while text arrives. The first two groups of tests send text
 * through `readMarkdown`, which splits it into blocks, and then through `blockTree`. The stages
 * have to be loaded before that, because `loadedStages()` is read synchronously for each block.
 */
import type { Root, RootContent } from 'hast'
import { beforeAll, expect, test } from 'vitest'
import { growthOf, LINEAR_GROWTH } from '@tesselwick/shared/growth.fixture.ts'
import { blockTree } from './pipeline/block-tree.ts'
import { loadedStages, loadStage } from './pipeline/stages.ts'
import { textOfNode } from './pipeline/text-of.ts'
import { readMarkdown } from './streaming/document.ts'
import { cutParagraph } from './streaming/long-paragraphs.ts'

beforeAll(async () => {
  await Promise.all((['arriving', 'html', 'math'] as const).map(loadStage))
})

const treesOf = (text: string, isStreaming: boolean) =>
  readMarkdown(text, isStreaming).blocks.map((block) => blockTree(block, loadedStages(), { isArriving: isStreaming }))

/**
 * Goes down level by level instead of calling itself, so a very deep tree can't overflow the
 * test's own stack. A root without children has depth 0, and one that only holds a text has depth
 * 1.
 */
function depthOf(tree: Root): number {
  let level: (Root | RootContent)[] = [tree]
  for (let depth = 0; ; depth++) {
    level = level.flatMap((node) => ('children' in node ? node.children : []))
    if (!level.length) return depth
  }
}

test.each([
  ['quotes', '> '],
  ['quotes without spaces', '>'],
  ['lists', '- + '],
  ['numbered lists', '1. '],
  ['lists in quotes', '> - '],
  ['emphasis', '*a **b '],
  ['bold HTML', '<b>'],
  ['sections', '<div>'],
  ['sections on lines of their own', '<div>\n\n'],
  ['folds with words', '<details>a\n'],
  ['lists of HTML', '<ul><li>'],
  ['tables of HTML', '<table><tr><td>'],
  ['links', '[a'],
  ['pictures', '![a'],
  ['formulas', '$$\\frac{'],
])('thousands of nested %s are drawn, with everything around them', (_, piece) => {
  for (const isStreaming of [true, false]) {
    const trees = treesOf(`Before.\n\n${piece.repeat(4000)}the words`, isStreaming)
    // The input nests 4000 times, so this only passes if the depth is capped. Without trees the
    // maximum would be -Infinity and pass too, but the next check needs their text.
    expect(Math.max(...trees.map(depthOf))).toBeLessThan(400)
    expect(trees.map(textOfNode).join('')).toMatch(/^Before\.[^]*the words/)
  }
})

test.each([
  ['marks of two kinds', '*a_ '],
  ['marks of two kinds on many lines', '*a_\n'],
  ['the same in an item', '*a_ ', '- '],
  ['quoted marks', '> *a_\n'],
  ['closed emphasis', '*a* '],
  ['blanks in a path', ' ', '[a](x', 'y.md) b'],
  ['blanks in a sentence', ' ', 'a', 'b'],
  ['blanks after a dash', ' ', '-', 'b'],
  ['empty lines', '  \n', 'a\n'],
  ['code that never closes', '`a ', '``'],
  ['ticks', '`'],
  ['tildes', '~'],
  ['open links', '[a]('],
  ['open references', '[a]['],
  ['open brackets before words', 'a ', '['],
  ['ends of links', ']('],
  ['footnotes', '[^1]: '],
  ['tags that never close', '<a "'],
  ['sections of HTML', '<![CDATA['],
  ['quotes', '> '],
  ['numbers', '1. '],
  ['words', 'word and '],
])('the cost of an arriving %s is proportional to its length', { timeout: 60_000 }, async (_, piece, before = '', after = '') => {
  // `repeat` drops fractions, so each text is about as long as `size`, whatever the piece: at
  // 3000, a piece of 9 characters is repeated 333 times.
  const growth = await growthOf((size) => treesOf(`Before.\n\n${before}${piece.repeat(size / piece.length)}${after}`, true), 3000)
  expect(growth).toBeLessThan(LINEAR_GROWTH)
})

test('a very long paragraph is drawn in pieces that do not change', () => {
  const sentence = (index: number) => `Stop ${index} is **Ghent**, where [the coach](a.md) waits. `
  for (const text of [
    Array.from({ length: 600 }, (_, index) => sentence(index)).join(''),
    '*a_ '.repeat(5000),
    '2. '.repeat(5000),
    'x'.repeat(20_000),
  ]) {
    const pieces = cutParagraph(text)
    expect(pieces.join('')).toBe(text)
    // Each prefix stands for a moment while the text arrives. Its last piece may still grow, but
    // those before it must equal the pieces of the whole text.
    for (let length = 0; length < text.length; length += 1111)
      expect(pieces.slice(0, cutParagraph(text.slice(0, length)).length - 1)).toEqual(cutParagraph(text.slice(0, length)).slice(0, -1))
  }
  const whole = Array.from({ length: 600 }, (_, index) => sentence(index)).join('')
  const { blocks } = readMarkdown(whole, false)
  expect(blocks.length).toBeGreaterThan(10)
  // Cuts may only fall between sentences, and the blank after a sentence stays with the block
  // before the cut.
  for (const { source } of blocks) expect(source).toMatch(/^Stop \d+ is [^]* waits\. $/)
  // More text only changes the last piece.
  const before = readMarkdown(whole, true)
  const now = readMarkdown(`${whole}And home.`, true, before)
  // Compares by identity, so unchanged blocks must be the very objects from `before`. An added
  // block counts as well, since its index has no earlier block.
  expect(now.blocks.filter((block, index) => block !== before.blocks[index])).toHaveLength(1)
})
