/*
 * Draws a growing text in a clipped, inert box, as Markdown or as plain wrapped text depending on
 * its path.
 */
import { useLayoutEffect, useRef } from 'react'
import { isMarkdown } from '../../../lib/file-kinds.ts'
import { SessionMarkdown } from '../session-markdown.tsx'

type TypedWordsProps = { isWriting: boolean; path: string; words: string }

/** A file's words as they are written, the newest in view. */
export function TypedWords({ isWriting, path, words }: TypedWordsProps) {
  const ref = useRef<HTMLDivElement>(null)
  // Runs before the browser paints, so a new line is not first seen cut off below the edge. Once
  // writing ends, the box is no longer moved.
  useLayoutEffect(() => {
    if (isWriting && ref.current) ref.current.scrollTop = ref.current.scrollHeight
  }, [isWriting, words])
  return (
    <div className="absolute inset-0 overflow-hidden px-3.5 py-2.5 select-none" data-slot="typed-words" inert ref={ref}>
      {isMarkdown({ filename: path }) ? (
        <SessionMarkdown headings="card" hideImages isStreaming={isWriting} markdown={words} size="xs" />
      ) : (
        <p className="text-xs wrap-anywhere whitespace-pre-wrap">{words}</p>
      )}
    </div>
  )
}
