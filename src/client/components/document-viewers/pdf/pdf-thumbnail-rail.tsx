import { useScroll } from '@embedpdf/plugin-scroll/react'
import { ThumbImg, ThumbnailsPane, type ThumbMeta } from '@embedpdf/plugin-thumbnail/react'
import { cn } from '../../../lib/cn.ts'

/** The column of a document's pages. Only those in sight are drawn. */
export function PdfThumbnailRail({ documentId }: { documentId: string }) {
  const { provides: scroll, state } = useScroll(documentId)
  return (
    <ThumbnailsPane className="border-r border-border" documentId={documentId} style={{ flex: 'none', width: 124 }}>
      {(meta: ThumbMeta) => {
        const number = meta.pageIndex + 1
        const isCurrent = state.currentPage === number
        return (
          <button
            aria-current={isCurrent ? 'page' : undefined}
            aria-label={`Page ${number}`}
            className={cn(
              'absolute inset-x-2 flex flex-col items-center rounded-sm text-2xs text-muted-foreground tabular-nums outline-none focus-visible:ring-3 focus-visible:ring-ring/50 focus-visible:ring-inset',
              isCurrent ? 'bg-accent text-foreground' : 'hover:bg-muted',
            )}
            key={meta.pageIndex}
            onClick={() => scroll?.scrollToPage({ pageNumber: number })}
            style={{ height: meta.wrapperHeight, paddingTop: meta.padding, top: meta.top }}
            type="button"
          >
            <span
              aria-hidden
              className="flex-none bg-white shadow-sm dark:brightness-[0.88]"
              style={{ height: meta.height, width: meta.width }}
            >
              <ThumbImg documentId={documentId} meta={meta} style={{ height: '100%', width: '100%' }} />
            </span>
            <span style={{ lineHeight: `${meta.labelHeight}px` }}>{number}</span>
          </button>
        )
      }}
    </ThumbnailsPane>
  )
}
