/*
 * Renders two pages for the highlight tests: a small one with split, repeated and hidden text, and
 * a long one with very many matches. Both pass their article to the hook and print how many
 * matches it returned.
 */
import { useState } from 'react'
import { findRanges, liveRange, useFindHighlights } from './find-highlights.ts'

export function Document() {
  // This is state and not a ref, since the hook needs another render to receive the element once
  // it is mounted.
  const [element, setElement] = useState<HTMLElement | null>(null)
  const found = useFindHighlights(element, 'aa')
  // Each render replaces the function, so it sees the current element. It must not be called
  // before the article is mounted, when the element is still null. A static range has no text of
  // its own, so it is made live first.
  Object.assign(window, { find: (query: string) => findRanges(element!, query).map((range) => String(liveRange(range))) })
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
        {/* The source of a code block in a document that is being edited. */}
        <div className="milkdown-code-block">
          <div className="codemirror-host">
            <p contentEditable suppressContentEditableWarning>
              hidden words
            </p>
          </div>
          <div className="preview">
            <p>A card</p>
          </div>
        </div>
      </article>
    </>
  )
}

/** As long as the longest replies, with a letter that occurs almost everywhere. */
const LONG = Array.from({ length: 5000 }, (_, index) => `Line ${index}: eerie trees were here, even between the seven weeds.`)

export function Long() {
  const [element, setElement] = useState<HTMLElement | null>(null)
  // This only grows. Past the last match there is no current one.
  const [active, setActive] = useState(0)
  const found = useFindHighlights(element, 'e', active)
  return (
    <>
      <output>{found.length}</output>
      <button onClick={() => setActive(active + 1)} type="button">
        Next
      </button>
      <article ref={setElement}>
        {LONG.map((line) => (
          <p key={line}>{line}</p>
        ))}
      </article>
    </>
  )
}
