import { useLayoutEffect, useMemo, useRef, type ReactNode } from 'react'
import { useElement } from '../../../kit/hooks/use-element.ts'
import { scrollingAncestorOf } from '../../../kit/hooks/use-near-viewport.ts'
import { MarkdownFind } from './markdown-find.tsx'
import { MarkdownOutline } from './markdown-outline.tsx'

/** A Markdown document with its own search and an outline that follows the reader. It scrolls in its container. */
export function MarkdownDocument({ children }: { children: ReactNode }) {
  const [row, setRow] = useElement()
  const content = useRef<HTMLDivElement>(null)
  // Looked up once: in a hidden tab that is about to be shown, it takes a layout of the whole document.
  const scroller = useMemo(() => row && scrollingAncestorOf(row), [row])
  const scrollRef = useRef<HTMLElement>(null)
  useLayoutEffect(() => {
    scrollRef.current = scroller
  }, [scroller])
  return (
    <div className="group/document relative flex min-h-full" ref={setRow}>
      <div className="min-w-0 flex-1" ref={content}>
        {children}
      </div>
      {row && scroller && (
        <>
          <MarkdownOutline row={row} scroller={scroller} />
          <MarkdownFind contentRef={content} scrollRef={scrollRef} />
        </>
      )}
    </div>
  )
}
