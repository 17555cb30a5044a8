import { useEffect, type RefObject } from 'react'

/** How far down a page the person reads, as a part of its height, so that it holds at any zoom. */
export type ReadPlace = { page: number; part: number }

/** Keeps where the person reads, and opens the next version of the file there. */
export function useReadPlace({ placeRef, scroller }: { placeRef: RefObject<ReadPlace | undefined>; scroller: HTMLElement | null }): void {
  useEffect(() => {
    if (!scroller) return undefined
    const before = placeRef.current
    const note = () => {
      const top = scroller.getBoundingClientRect().top
      for (const page of pagesIn(scroller)) {
        const box = page.getBoundingClientRect()
        if (box.bottom <= top) continue
        placeRef.current = { page: Number(page.dataset.pageNumber), part: (top - box.top) / box.height }
        return
      }
    }
    // The pages have their size once the zoom has reached them.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => {
        const pages = pagesIn(scroller)
        const page = before && pages[Math.min(before.page, pages.length) - 1]
        if (page) {
          const box = page.getBoundingClientRect()
          scroller.scrollTop += box.top + before.part * box.height - scroller.getBoundingClientRect().top
        }
        scroller.addEventListener('scroll', note, { passive: true })
      })
    })
    return () => {
      cancelAnimationFrame(frame)
      scroller.removeEventListener('scroll', note)
    }
  }, [placeRef, scroller])
}

const pagesIn = (scroller: HTMLElement) => Array.from(scroller.querySelectorAll<HTMLElement>('[data-page-number]'))
