// The part of highlighting that needs the code editor's libraries. The window loads it with the first code that names a language.
import type { Language } from '@codemirror/language'
import { TreeFragment, type Tree } from '@lezer/common'
import { highlightTree } from '@lezer/highlight'
import { syntaxClassHighlighter } from '../../../shared/syntax-highlight.ts'

export { highlightLoaded, loadedLanguage, syntaxLanguage } from '../../../shared/syntax-highlight.ts'

/** What has been parsed of some code: a syntax tree for its first `end` characters. */
export type SyntaxReading = {
  code: string
  tree: Tree
  end: number
  /** Calls `tell` for each coloured token that overlaps a range of the code, in order. */
  eachToken: (from: number, to: number, tell: (start: number, end: number, classes: string) => void) => void
}

/** How long parsing may block the window at a time. */
const READING_MS = 4

/** Parses a little more. Continues from an earlier reading if the code begins the same way. */
export function readSyntax(code: string, { parser }: Language, before?: SyntaxReading): SyntaxReading {
  const goesOn = before && code.startsWith(before.code.slice(0, before.end))
  const parse = parser.startParse(code, goesOn ? TreeFragment.addTree(before.tree, [], true) : [])
  const until = performance.now() + READING_MS
  let tree = parse.advance()
  while (!tree && performance.now() < until) tree = parse.advance()
  if (!tree) parse.stopAt(parse.parsedPos)
  while (!tree) tree = parse.advance()
  return { code, tree, end: tree.length, eachToken: (from, to, tell) => highlightTree(tree, syntaxClassHighlighter, tell, from, to) }
}
