/*
 * Renders text that is split across tags, repeated or invisible, counts the highlights of one
 * fixed query in it, and lets scripts run other queries through `window.find`.
 */
import { useState } from 'react'
import { findRanges, useFindHighlights } from './find-highlights.ts'

export function Document() {
  const [element, setElement] = useState<HTMLElement | null>(null)
  const found = useFindHighlights(element, 'aa')
  // Set again on each render: the first closes over null, the one that the article's ref causes
  // over the element.
  Object.assign(window, { find: (query: string) => findRanges(element!, query).map(String) })
  return (
    <>
      <output>{found.length}</output>
      <article ref={setElement}>
        <p>
          <b>con</b>
          <i>st</i> İ value
        </p>
        <p>aaaa</p>
        <p style={{ opacity: 0 }}>hidden words</p>
        <p style={{ visibility: 'hidden' }}>hidden words</p>
      </article>
    </>
  )
}
