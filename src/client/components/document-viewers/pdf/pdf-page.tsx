import { PagePointerProvider } from '@embedpdf/plugin-interaction-manager/react'
import { RenderLayer } from '@embedpdf/plugin-render/react'
import type { PageLayout } from '@embedpdf/plugin-scroll/react'
import { SearchLayer } from '@embedpdf/plugin-search/react'
import { SelectionLayer } from '@embedpdf/plugin-selection/react'
import { TilingLayer } from '@embedpdf/plugin-tiling/react'
import { ACTIVE_MATCH_COLOR, MATCH_COLOR } from '../../../lib/find-highlights.ts'

type PdfPageProps = { documentId: string; page: Pick<PageLayout, 'height' | 'pageIndex' | 'width'> }

const SELECTION = { background: 'var(--selection)' }

/** One page: its picture, sharp tiles over it where it is enlarged, and what is found and selected. */
export const PdfPage = ({ documentId, page: { height, pageIndex, width } }: PdfPageProps) => (
  <div className="bg-white shadow-sm dark:brightness-[0.88]" data-pdf-page-index={pageIndex} style={{ height, width }}>
    <PagePointerProvider className="relative" documentId={documentId} pageIndex={pageIndex} style={{ height, width }}>
      <RenderLayer className="pointer-events-none" documentId={documentId} pageIndex={pageIndex} scale={1} />
      <TilingLayer className="pointer-events-none" documentId={documentId} pageIndex={pageIndex} />
      <SearchLayer activeHighlightColor={ACTIVE_MATCH_COLOR} documentId={documentId} highlightColor={MATCH_COLOR} pageIndex={pageIndex} />
      <SelectionLayer textStyle={SELECTION} documentId={documentId} pageIndex={pageIndex} />
      <div className="pointer-events-none absolute inset-0 hidden bg-(--selection) mix-blend-multiply group-data-whole/pages:block" />
    </PagePointerProvider>
  </div>
)
