import type { Language } from '@codemirror/language'
import { useEffect, useLayoutEffect, useMemo, useReducer, useRef, useState } from 'react'
import { onDemand } from '../../kit/tools/on-demand.ts'
import type { SyntaxReading } from './syntax-reading.ts'

/** Loaded on demand, since the table of grammars needs most of the code editor. */
const useHighlighter = onDemand(() => import('./syntax-reading.ts'))

/** Longer code isn't highlighted. */
const MAX_SYNTAX_HIGHLIGHT_CHARS = 512 * 1024

/** Returns the grammar for a name, and whether it has loaded. If that fails, the code isn't highlighted. */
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

/** Returns the highlighted markup of code, one string for each line, once the grammar has loaded. */
export function useSyntaxHighlighting({ code, language }: { code: string; language?: string }) {
  const { description, highlighter, isLoaded } = useGrammar(language)
  const isFit = code !== '' && code.length <= MAX_SYNTAX_HIGHLIGHT_CHARS
  const highlightedHtml = useMemo(
    () => (description && isLoaded && isFit ? highlighter?.highlightLoaded(code, description) : undefined),
    [code, description, highlighter, isFit, isLoaded],
  )
  return { highlightedHtml, isHighlightable: description !== undefined && isFit, isLanguageSupported: description !== undefined }
}

/** Parses code a little at a time. If the code grows, only parses what was added. Undefined while there is no grammar. */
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
