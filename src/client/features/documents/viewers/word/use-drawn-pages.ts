import type { Layout } from '@eigenpal/docx-editor-core/layout-engine/types'
import { useEffect, useEffectEvent, useState } from 'react'

/** What reaches less far into a margin is in view anyway, such as the borders of most tables. */
const NEAR_TEXT_PX = 16

const NONE = { contentWidth: 0, hasWiderPages: false, pageCount: 0, pageWidth: 0, scroller: null as HTMLElement | null }

/** Reads the page count and sizes from the elements that the component has drawn: it reports them in no other way. */
export function useDrawnPages(host: HTMLElement | null, layoutOf: () => Layout | null | undefined): typeof NONE {
  const [drawn, setDrawn] = useState(NONE)
  const getLayout = useEffectEvent(layoutOf)
  useEffect(() => {
    if (!host) return undefined
    let frame = 0
    const measure = () => {
      frame = 0
      const pages = Array.from(host.querySelectorAll<HTMLElement>('[data-page-number]'))
      const [[first], layout] = [pages, getLayout()]
      // Hidden pages have no size.
      if (!first?.offsetWidth) return
      // The component hands out its layout a little after it has drawn the first pages.
      if (!layout) return void (frame = requestAnimationFrame(measure))
      const [pageCount, pageWidth, scroller] = [
        pages.length,
        first.offsetWidth,
        first.closest<HTMLElement>('.docx-editor__scroll-container'),
      ]
      const width = contentWidthOf(pages, layout)
      const hasWiderPages = layout.pages.some(({ size }) => Math.floor(size.w) > pageWidth)
      setDrawn((last) => {
        // Pages that are no longer drawn still have what was seen on them.
        const contentWidth = Math.min(pageWidth, Math.max(width, last.contentWidth))
        const isSame = last.pageCount === pageCount && last.scroller === scroller && last.contentWidth === contentWidth
        return isSame ? last : { contentWidth, hasWiderPages, pageCount, pageWidth, scroller }
      })
    }
    const observer = new MutationObserver(() => (frame ||= requestAnimationFrame(measure)))
    observer.observe(host, { childList: true, subtree: true })
    return () => {
      cancelAnimationFrame(frame)
      observer.disconnect()
    }
  }, [host])
  return drawn
}

/**
 * The width, around the middle of the first page, that has everything on the pages but empty margins. Only pages that are wider themselves
 * reach further to the right. The layout knows all tables from the start. Pictures beside the text and outdented lines are found once their
 * page is drawn.
 */
function contentWidthOf(pages: readonly HTMLElement[], { pages: laidOut }: Layout): number {
  const first = laidOut[0]?.size.w ?? 0
  const reach = (left: number, right: number, width: number) =>
    width > first ? first - 2 * left : Math.max(width - 2 * left, 2 * right - width)
  const texts = laidOut.map(({ margins, size }) => reach(margins.left, size.w - margins.right, size.w))
  const blocks = laidOut.flatMap(({ fragments, size }) => fragments.map(({ width, x }) => reach(x, x + width, size.w)))
  const drawn = pages.flatMap((page) => {
    const sheet = page.getBoundingClientRect()
    const zoom = sheet.width / page.offsetWidth
    return Array.from(page.querySelectorAll('img, .layout-run'), (element) => {
      const { left, right } = element.getBoundingClientRect()
      return reach((left - sheet.left) / zoom, (right - sheet.left) / zoom, page.offsetWidth)
    })
  })
  const widest = (widths: readonly number[]) => widths.reduce((most, width) => Math.max(most, width), 0)
  const [text, all] = [widest(texts), widest([...blocks, ...drawn])]
  return Math.ceil(all > text + 2 * NEAR_TEXT_PX ? all : text)
}
