import type { Language, LanguageDescription } from '@codemirror/language'
import { TreeFragment, type Tree } from '@lezer/common'
import { useEffect, useLayoutEffect, useMemo, useReducer, useRef, useState } from 'react'
import { highlightLoaded, loadedLanguage, syntaxLanguage } from '../../shared/syntax-highlight.ts'

/** Longer code is shown plain. */
export const MAX_SYNTAX_HIGHLIGHT_CHARS = 512 * 1024

/** The grammar that answers to a name, and whether it has come. A grammar that fails to load leaves the code plain. */
function useGrammar(name: string | undefined): { description?: LanguageDescription; isLoaded: boolean } {
  const description = useMemo(() => syntaxLanguage(name), [name])
  const [, drawAgain] = useReducer((count: number) => count + 1, 0)
  const isLoaded = description?.support !== undefined
  useEffect(() => {
    if (!description || isLoaded) return
    let isWanted = true
    description.load().then(
      () => isWanted && drawAgain(),
      () => {},
    )
    return () => void (isWanted = false)
  }, [description, isLoaded])
  return { description, isLoaded }
}

/** The markup of code, a string a line, once its grammar is there. */
export function useSyntaxHighlighting({ code, language }: { code: string; language?: string }) {
  const { description, isLoaded } = useGrammar(language)
  const isFit = code !== '' && code.length <= MAX_SYNTAX_HIGHLIGHT_CHARS
  const highlightedHtml = useMemo(
    () => (description && isLoaded && isFit ? highlightLoaded(code, description) : undefined),
    [code, description, isFit, isLoaded],
  )
  return { highlightedHtml, isHighlightable: description !== undefined && isFit, isLanguageSupported: description !== undefined }
}

/** What is known of a code's syntax: a tree over its first `end` characters. */
export type SyntaxReading = { code: string; tree: Tree; end: number }

/** How long the window may stand still for code at a time. */
const READING_MS = 4

/** Reads code a little at a time, and of code that grows only what was added. Nothing as long as there is nothing to colour by. */
export function useSyntaxReading(code: string, language: string | undefined): SyntaxReading | undefined {
  const { description, isLoaded } = useGrammar(language)
  const [reading, setReading] = useState<SyntaxReading>()
  const latest = useRef<{ language?: Language; reading?: SyntaxReading }>({})
  const isFit = code !== '' && code.length <= MAX_SYNTAX_HIGHLIGHT_CHARS
  useLayoutEffect(() => {
    const known = description && isLoaded && isFit ? loadedLanguage(description) : undefined
    if (latest.current.language !== known) latest.current = { language: known }
    if (!known) return
    let next: ReturnType<typeof setTimeout> | undefined
    const goOn = () => {
      const read = readSyntax(code, known, latest.current.reading)
      latest.current.reading = read
      setReading(read)
      if (read.end < code.length) next = setTimeout(goOn)
    }
    goOn()
    return () => clearTimeout(next)
  }, [code, description, isFit, isLoaded])
  return isLoaded && isFit ? reading : undefined
}

function readSyntax(code: string, { parser }: Language, before?: SyntaxReading): SyntaxReading {
  const goesOn = before && code.startsWith(before.code.slice(0, before.end))
  const parse = parser.startParse(code, goesOn ? TreeFragment.addTree(before.tree, [], true) : [])
  const until = performance.now() + READING_MS
  let tree = parse.advance()
  while (!tree && performance.now() < until) tree = parse.advance()
  if (!tree) parse.stopAt(parse.parsedPos)
  while (!tree) tree = parse.advance()
  return { code, tree, end: tree.length }
}
