import { useEffect, useState } from 'react'

type TrackedPages = {
  /** The attribute that holds a page's zero-based index. */
  pageIndexAttribute: string
  scrollElement: HTMLElement | null
}

/** The number of the page being read, counted from 1. Only pages near the view need to be drawn. */
export function useVisiblePage({ pageIndexAttribute, scrollElement }: TrackedPages): number {
  const [page, setPage] = useState(1)
  useEffect(() => {
    if (!scrollElement) return undefined
    let frame = 0
    const measure = () => {
      frame = 0
      const pages = Array.from(scrollElement.querySelectorAll(`[${pageIndexAttribute}]`), (element) => ({
        index: Number(element.getAttribute(pageIndexAttribute) || Number.NaN),
        bottom: element.getBoundingClientRect().bottom,
      })).filter(({ index }) => Number.isFinite(index))
      setPage(pickVisiblePage({ pages, viewportTop: scrollElement.getBoundingClientRect().top }))
    }
    const ask = () => {
      frame ||= requestAnimationFrame(measure)
    }
    const changes = new MutationObserver(ask)
    changes.observe(scrollElement, { childList: true, subtree: true })
    scrollElement.addEventListener('scroll', ask, { passive: true })
    ask()
    return () => {
      cancelAnimationFrame(frame)
      scrollElement.removeEventListener('scroll', ask)
      changes.disconnect()
    }
  }, [pageIndexAttribute, scrollElement])
  return page
}

type DrawnPage = { index: number; bottom: number }

/**
 * Picks the page at the top edge of the view. If the page with the largest visible part counted, two pages that fit into a tall view would
 * swap with the first pixel of scrolling.
 */
export function pickVisiblePage({ pages, viewportTop }: { pages: readonly DrawnPage[]; viewportTop: number }): number {
  const inOrder = pages.toSorted((one, other) => one.index - other.index)
  const read = inOrder.find(({ bottom }) => bottom > viewportTop) ?? inOrder.at(-1)
  return (read?.index ?? 0) + 1
}
