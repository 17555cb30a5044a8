import { useScrollCapability } from '@embedpdf/plugin-scroll/react'
import { useSearch, useSearchCapability } from '@embedpdf/plugin-search/react'
import { useEffect, useState } from 'react'
import { ViewerFindControl } from '../toolbar/viewer-toolbar.tsx'

/** Searching a long document takes seconds, so the search waits for a pause in typing. */
const TYPING_PAUSE_MS = 150

/** Searches the whole text of a document, including pages that aren't drawn. */
export function PdfFind({ documentId }: { documentId: string }) {
  const { state } = useSearch(documentId)
  const { provides: search } = useSearchCapability()
  const { provides: scroll } = useScrollCapability()
  const [words, setWords] = useState('')
  const { activeResultIndex, loading, query, results, total } = state
  const active = results[activeResultIndex]

  useEffect(() => {
    if (!search) return undefined
    if (!words) return search.stopSearch(documentId)
    const pause = setTimeout(() => search.searchAllPages(words, documentId), TYPING_PAUSE_MS)
    return () => clearTimeout(pause)
  }, [documentId, search, words])

  useEffect(() => {
    const place = active?.rects[0]?.origin
    if (!active || !place || !scroll) return
    scroll
      .forDocument(documentId)
      .scrollToPage({ alignY: 30, behavior: 'instant', pageCoordinates: place, pageNumber: active.pageIndex + 1 })
  }, [active, documentId, scroll])

  return (
    <ViewerFindControl
      found={foundIn({ active: activeResultIndex, isSearching: loading, total: words && query === words.trim() ? total : undefined })}
      hasMatches={results.length > 0}
      isStepping={loading}
      onStep={(isForward) => (isForward ? search?.nextResult(documentId) : search?.previousResult(documentId))}
      onWords={setWords}
      words={words}
    />
  )
}

function foundIn({ active, isSearching, total }: { active: number; isSearching: boolean; total?: number }): string {
  if (total === undefined) return ''
  if (total > 0) return `${active + 1} of ${total}`
  return isSearching ? '' : 'No matches'
}
