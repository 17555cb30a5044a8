/*
 * Parses short texts with `MARKDOWN_SYNTAX` and writes the tree back as a string, in which `drawn`
 * puts marks around links, bold and deleted words. A link that ends too early or too late thus
 * shows up as a misplaced underscore.
 */
import type { Nodes } from 'mdast'
import remarkParse from 'remark-parse'
import { unified } from 'unified'
import { expect, test } from 'vitest'
import { MARKDOWN_SYNTAX } from './syntax.ts'

const parser = unified().use(remarkParse).use(MARKDOWN_SYNTAX).freeze()
const MARKS: Record<string, string> = { link: '_', strong: '**', delete: '~~' }

/** The text with its links between underscores. */
function drawn(node: Nodes): string {
  if (node.type === 'text') return node.value
  // Nodes without a mark, such as the root and paragraphs, add nothing of their own, so only the
  // three marked types stand out.
  const mark = MARKS[node.type] ?? ''
  return 'children' in node ? mark + node.children.map(drawn).join('') + mark : ''
}

test.each([
  ['请看https://example.com/a。然后**重要**', '请看_https://example.com/a_。然后**重要**'],
  ['(https://example.com/wiki/日本語)。', '(_https://example.com/wiki/日本語_)。'],
  ['“See https://example.com/a.” Then', '“See _https://example.com/a_.” Then'],
  ['https://example.com/O’Neill,b.c', '_https://example.com/O’Neill,b.c_'],
  ['，www.example.com/a，www.example.com', '，_www.example.com/a_，www.example.com'],
  ['[来源：https://example.com/a。然后', '[来源：_https://example.com/a_。然后'],
  ['https://example.com…', '_https://example.com_…'],
  ['www.somebody@example.com', '_www.somebody@example.com_'],
  ['**注意：**请~~删除。~~看', '**注意：**请~~删除。~~看'],
  ['~20 or ~30', '~20 or ~30'],
])('%s', (text, expected) => {
  expect(drawn(parser.parse(text))).toBe(expected)
})
