/*
 * Checks the Markdown pipeline from text to element tree. The first two tables call the link and
 * address functions directly. The others split a text into blocks with `readMarkdown`, build a
 * tree from a block with `blockTree`, and compare its text or tag names. Tests that need formulas
 * or HTML await `loadStage` first, because `blockTree` gets whatever `loadedStages()` returns at
 * that moment.
 */
import type { Element, Root } from 'hast'
import { describe, expect, test } from 'vitest'
import { readMarkdown } from '../streaming/document.ts'
import { blockTree } from './block-tree.ts'
import { bracketPathLinkDestinations } from './path-destinations.ts'
import { loadedStages, loadStage } from './stages.ts'
import { textOfNode } from './text-of.ts'
import { markdownUrlTransform } from './url-policy.ts'

// Where the second value is undefined, the parameter's default makes the text its own expectation:
// nothing may change.
test.each([
  ['[plan](My Notes/plan.md)', '[plan](<My Notes/plan.md>)'],
  ['[a](Report (final).pdf "Title") b', '[a](<Report (final).pdf> "Title") b'],
  ['[a](file:///C:/My Docs/a.txt)', '[a](<file:///C:/My Docs/a.txt>)'],
  ['`[plan](My Notes/plan.md)`', undefined],
  ['````\n```\n[plan](My Notes/plan.md)\n````', undefined],
  ['[1](see the note)', undefined],
  ['[a](https://a.example/b c)', undefined],
  ['[a](b.md) and (c d.md)', undefined],
])('the destinations in %j get brackets', (text, expected = text) => {
  expect(bracketPathLinkDestinations(text)).toBe(expected)
})

describe('addresses', () => {
  test.each([
    ['img', 'src', 'data:image/png;base64,A', 'data:image/png;base64,A'],
    ['a', 'href', 'data:text/html,x', ''],
    ['iframe', 'src', 'data:text/html,x', ''],
    ['a', 'href', 'JavaScript:alert(1)', ''],
    ['a', 'href', 'tesselwick://task/x', 'tesselwick://task/x'],
    ['a', 'href', 'tesselwick://file/C:/a%20b.txt', '/c/a b.txt'],
    ['a', 'href', 'file:///C:/work/a.txt', '/c/work/a.txt'],
    ['a', 'href', 'file://[', ''],
    ['a', 'href', 'out/a.md', 'out/a.md'],
    ['a', 'href', '#there', '#there'],
    ['a', 'href', 'mailto:a@b.example', 'mailto:a@b.example'],
    ['img', 'src', 'workspace:/a%20b.png', 'workspace:/a b.png'],
    ['img', 'src', 'C:\\a\\b.png', '/c/a/b.png'],
  ])('<%s %s="%s"> keeps %j', (tagName, attribute, url, expected) => {
    expect(markdownUrlTransform(url, attribute, { tagName })).toBe(expected)
  })
})

// The text is compared untrimmed, so losing the two spaces before `b` would fail.
test('front matter keeps the indentation that defines its structure', () => {
  const [block] = readMarkdown('---\na:\n  b: 1\n---\n\nText', false).blocks
  expect(textOfNode(blockTree(block, {}))).toBe('a:\n  b: 1')
})

test.each([
  ['with $\\int f\\,dt$, $a_1 +\nb_1$ and $*$', 'with $\\int f\\,dt$, $a_1 +\nb_1$ and $*$'],
  ['$5 for **two** and $6, **US$** or **A$**', '$5 for two and $6, US$ or A$'],
  ['H~2~O, Fig.~3, ~20 or ~30, ~~gone~~', 'H~2~O, Fig.~3, ~20 or ~30, gone'],
  ['$$ for $5:\n- **a**', '$$ for $5:a'],
])('%j reads as %j', async (text, words) => {
  await loadStage('math')
  const trees = readMarkdown(text, false).blocks.map((block) => blockTree(block, loadedStages()))
  // Only whitespace after the first colon goes, so a paragraph and the list below it read as one:
  // `$$ for $5:a`.
  expect(trees.map(textOfNode).join('').replace(/:\s+/, ':').trim()).toBe(words)
})

// Finding `strong` as well as `math` shows that the formula didn't swallow the paragraph after it.
test.each(['$$\nx\n- y\n$$ {#eq:one}', '$$ x $$ {#eq:one}', '$$ x\n- y $$ {#eq:one}'])(
  'the formula %j ends at its dollars',
  async (formula) => {
    await loadStage('math')
    const trees = readMarkdown(`${formula}\n\nThe **rest**.`, false).blocks.map((block) => blockTree(block, loadedStages()))
    const found: string[] = []
    for (const tree of trees) visit(tree, (node) => found.push(node.tagName))
    expect(found).toContain('math')
    expect(found).toContain('strong')
  },
)

// Each ⏎ stands for one `br` element. In the last row the two pictures have none between them, but
// the words below them do.
test.each([
  ['Musterstraße 12\n**12345\nBerlin**', 'Musterstraße 12⏎12345⏎Berlin'],
  ['- Anna\n  Berlin', 'Anna⏎Berlin'],
  ['Kind regards\nAnna\n---', 'Kind regards⏎Anna'],
  ['one<br>\ntwo  \nthree', 'one⏎two⏎three'],
  ['[![a](https://a.ex/a.svg)](https://a.ex)\n![b](https://a.ex/b.svg)\nwords', '⏎words'],
])('the lines of %j are %j', async (text, lines) => {
  await loadStage('html')
  const tree = blockTree(readMarkdown(text, false).blocks[0], loadedStages(), { keepsLines: true })
  // A `br` has no text of its own, so it gets a marker that `textOfNode` can return.
  visit(tree, (node) => node.tagName === 'br' && node.children.push({ type: 'text', value: '⏎' }))
  // Plain newlines are removed, so a line that lost its `br` would run into the next:
  // `AnnaBerlin`.
  expect(textOfNode(tree).replace(/\s*\n\s*/g, '')).toBe(lines)
})

/**
 * Calls `each` for the elements below `node`, parents first, but not for `node` itself.
 */
function visit(node: Root | Element, each: (element: Element) => void) {
  for (const child of node.children)
    if (child.type === 'element') {
      each(child)
      visit(child, each)
    }
}
