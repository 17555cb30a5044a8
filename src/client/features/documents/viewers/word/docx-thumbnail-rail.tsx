import { renderAllPagesNow } from '@eigenpal/docx-editor-core/layout-painter/renderPage'
import { useEffect, useRef } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'

const THUMBNAIL_WIDTH = 88
/** In a longer document, pages far from the current one are drawn only when the person comes to them. */
const MAX_PAGES_DRAWN_AHEAD = 80

type DocxThumbnailRailProps = {
  /** Counted from 1. */
  currentPage: number
  onSelect: (index: number) => void
  pageCount: number
  /** The element that holds the full-size pages. */
  pages: HTMLElement | null
}

export function DocxThumbnailRail({ currentPage, onSelect, pageCount, pages }: DocxThumbnailRailProps) {
  useEffect(() => {
    const container = pages?.querySelector('[data-page-number]')?.parentElement
    if (container && pageCount <= MAX_PAGES_DRAWN_AHEAD) renderAllPagesNow(container)
  }, [pageCount, pages])
  return (
    <div className="flex w-31 flex-none flex-col items-center gap-1 overflow-y-auto border-r border-border py-2">
      {Array.from({ length: pageCount }, (_, index) => (
        <button
          aria-current={index + 1 === currentPage ? 'page' : undefined}
          aria-label={`Page ${index + 1}`}
          className={cn(
            'flex flex-none flex-col items-center gap-1 rounded-sm px-2.5 pt-2 pb-1 text-2xs text-muted-foreground tabular-nums outline-none focus-visible:ring-3 focus-visible:ring-ring/50 focus-visible:ring-inset',
            index + 1 === currentPage ? 'bg-accent text-foreground' : 'hover:bg-muted',
          )}
          key={index}
          onClick={() => onSelect(index)}
          type="button"
        >
          <PageThumbnail number={index + 1} pages={pages} />
          {index + 1}
        </button>
      ))}
    </div>
  )
}

/** A small copy of a drawn page, kept while it is visible. */
function PageThumbnail({ number, pages }: { number: number; pages: HTMLElement | null }) {
  const hostRef = useRef<HTMLSpanElement>(null)
  useEffect(() => {
    const host = hostRef.current
    const page = pages?.querySelector<HTMLElement>(`[data-page-number="${number}"]`)
    if (!host || !page) return undefined
    const scale = THUMBNAIL_WIDTH / page.offsetWidth
    host.style.height = `${page.offsetHeight * scale}px`
    const draw = () => {
      // A page far from the view drops its content. Keep the copy that was made before.
      if (!page.childElementCount) return
      const copy = page.cloneNode(true) as HTMLElement
      // Code that looks pages up by this attribute must find the page itself, not the copy.
      copy.removeAttribute('data-page-number')
      copy.style.cssText += `; transform: scale(${scale}); transform-origin: 0 0; margin: 0; box-shadow: none`
      host.replaceChildren(copy)
    }
    const changes = new MutationObserver(draw)
    const sight = new IntersectionObserver(
      ([entry]) => {
        changes.disconnect()
        if (!entry?.isIntersecting) return host.replaceChildren()
        draw()
        changes.observe(page, { childList: true })
      },
      { rootMargin: '300px 0px' },
    )
    sight.observe(host)
    return () => {
      sight.disconnect()
      changes.disconnect()
    }
  }, [number, pages])
  return (
    <span
      aria-hidden
      className="pointer-events-none block overflow-hidden bg-white text-left shadow-xs dark:brightness-[0.88]"
      inert
      ref={hostRef}
      style={{ width: THUMBNAIL_WIDTH }}
    />
  )
}
