import type { Language } from '@codemirror/language'
import { useEffect, useLayoutEffect, useMemo, useReducer, useRef, useState } from 'react'
import { onDemand } from './on-demand.ts'
import type { SyntaxReading } from './syntax-reading.ts'

/** The table of grammars brings most of the code editor with it. */
const useHighlighter = onDemand(() => import('./syntax-reading.ts'))

/** Longer code is shown plain. */
const MAX_SYNTAX_HIGHLIGHT_CHARS = 512 * 1024

/** The grammar that answers to a name, and whether it has come. A grammar that fails to load leaves the code plain. */
function useGrammar(name: string | undefined) {
  const highlighter = useHighlighter(name !== undefined)
  const description = useMemo(() => highlighter?.syntaxLanguage(name), [highlighter, name])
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
  return { description, highlighter, isLoaded }
}

/** The markup of code, a string a line, once its grammar is there. */
export function useSyntaxHighlighting({ code, language }: { code: string; language?: string }) {
  const { description, highlighter, isLoaded } = useGrammar(language)
  const isFit = code !== '' && code.length <= MAX_SYNTAX_HIGHLIGHT_CHARS
  const highlightedHtml = useMemo(
    () => (description && isLoaded && isFit ? highlighter?.highlightLoaded(code, description) : undefined),
    [code, description, highlighter, isFit, isLoaded],
  )
  return { highlightedHtml, isHighlightable: description !== undefined && isFit, isLanguageSupported: description !== undefined }
}

/** Reads code a little at a time, and of code that grows only what was added. Nothing as long as there is nothing to colour by. */
export function useSyntaxReading(code: string, language: string | undefined): SyntaxReading | undefined {
  const { description, highlighter, isLoaded } = useGrammar(language)
  const [reading, setReading] = useState<SyntaxReading>()
  const latest = useRef<{ language?: Language; reading?: SyntaxReading }>({})
  const isFit = code !== '' && code.length <= MAX_SYNTAX_HIGHLIGHT_CHARS
  useLayoutEffect(() => {
    const known = description && isLoaded && isFit ? highlighter?.loadedLanguage(description) : undefined
    if (latest.current.language !== known) latest.current = { language: known }
    if (!known || !highlighter) return
    let next: ReturnType<typeof setTimeout> | undefined
    const goOn = () => {
      const read = highlighter.readSyntax(code, known, latest.current.reading)
      latest.current.reading = read
      setReading(read)
      if (read.end < code.length) next = setTimeout(goOn)
    }
    goOn()
    return () => clearTimeout(next)
  }, [code, description, highlighter, isFit, isLoaded])
  return isLoaded && isFit ? reading : undefined
}
