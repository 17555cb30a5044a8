// All of highlighting that needs the code editor's libraries. The window fetches it with the first code that names a language.
import type { Language } from '@codemirror/language'
import { TreeFragment, type Tree } from '@lezer/common'
import { highlightTree } from '@lezer/highlight'
import { syntaxClassHighlighter } from '../../shared/syntax-highlight.ts'

export { highlightLoaded, loadedLanguage, syntaxLanguage } from '../../shared/syntax-highlight.ts'

/** What is known of a code's syntax: a tree over its first `end` characters. */
export type SyntaxReading = {
  code: string
  tree: Tree
  end: number
  /** Tells the coloured tokens that reach into a stretch of the code, in their order. */
  eachToken: (from: number, to: number, tell: (start: number, end: number, classes: string) => void) => void
}

/** How long the window may stand still for code at a time. */
const READING_MS = 4

/** Reads on for a moment, from where an earlier reading of the same beginning ended. */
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
