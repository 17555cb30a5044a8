import { useEffect, useEffectEvent, useRef, useState, type RefObject } from 'react'

/** How far down a page the person reads, as a part of its height, so that it holds at any zoom. */
type ReadPlace = { page: number; part: number }

/** How a document is read. Whoever draws its versions keeps it, so that each next one opens as the one before was left. */
export function useReading() {
  const placeRef = useRef<ReadPlace>(undefined)
  const [chosenZoom, setChosenZoom] = useState<number>()
  const [isRailOpen, setRailOpen] = useState(false)
  return { chosenZoom, isRailOpen, placeRef, setChosenZoom, setRailOpen }
}
export type Reading = ReturnType<typeof useReading>

type UseReadPlace = {
  /** Draws a page, where only those near the view are drawn. */
  drawPage?: (number: number) => Promise<unknown>
  /** The attribute in which a page carries its number. */
  numberAttribute: string
  placeRef: RefObject<ReadPlace | undefined>
  /** Once its pages are there. */
  scroller: HTMLElement | null
}

/** Keeps where the person reads, and opens the next version of the file there. */
export function useReadPlace({ drawPage, numberAttribute, placeRef, scroller }: UseReadPlace): void {
  const draw = useEffectEvent((number: number) => drawPage?.(number))
  useEffect(() => {
    if (!scroller) return undefined
    const left = new AbortController()
    const before = placeRef.current
    const pages = () => Array.from(scroller.querySelectorAll(`[${numberAttribute}]`))
    const numberOf = (page: Element) => Number(page.getAttribute(numberAttribute))
    const note = () => {
      const top = scroller.getBoundingClientRect().top
      for (const page of pages()) {
        const box = page.getBoundingClientRect()
        if (box.bottom <= top) continue
        placeRef.current = { page: numberOf(page), part: (top - box.top) / box.height }
        return
      }
    }
    async function goBack() {
      // The pages have their size once the zoom has reached them.
      await nextFrame()
      await nextFrame()
      if (before && !left.signal.aborted) await draw(before.page)
      if (left.signal.aborted) return
      const page = before && (pages().find((one) => numberOf(one) === before.page) ?? pages().at(-1))
      if (page) {
        const box = page.getBoundingClientRect()
        const top = box.top + before.part * box.height - scroller!.getBoundingClientRect().top
        scroller!.scrollBy({ behavior: 'instant', top })
      }
      scroller!.addEventListener('scroll', note, { passive: true, signal: left.signal })
    }
    void goBack()
    return () => left.abort()
  }, [numberAttribute, placeRef, scroller])
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
