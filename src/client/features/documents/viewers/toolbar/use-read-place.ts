import { useEffect, useEffectEvent, useState } from 'react'
import { useKeptReading, type KeptReading } from '../../../../common/tabs/places/left-place.ts'

/** How far down a page the person is reading, as a fraction of its height, so that it holds at any zoom. */
type ReadPlace = { page: number; part: number; zoom?: number | undefined }

/** How many frames a scroll position has to stay unchanged to count as final. */
const CALM_FRAMES = 6

/**
 * The state of reading a document. The component that draws its versions keeps it, so that each version opens as the previous one was left.
 * The place is kept by the tab, for when the person comes back to the document.
 */
export function useReading() {
  const place = useKeptReading<ReadPlace>()
  const [chosenZoom, setZoom] = useState(() => place.get()?.zoom)
  const setChosenZoom = (zoom: number | undefined) => {
    place.set({ page: 0, part: 0, ...place.get(), zoom })
    setZoom(zoom)
  }
  const [isRailOpen, setRailOpen] = useState(false)
  return { chosenZoom, isRailOpen, place, setChosenZoom, setRailOpen }
}
export type Reading = ReturnType<typeof useReading>

type UseReadPlace = {
  /** Draws a page, for viewers that draw only the pages near the view. */
  drawPage?: (number: number) => Promise<unknown>
  /** The attribute that holds a page's number. */
  numberAttribute: string
  place: KeptReading<ReadPlace>
  /** Null until the pages exist. */
  scroller: HTMLElement | null
}

/** Remembers where the person is reading, and opens the next version of the file there. */
export function useReadPlace({ drawPage, numberAttribute, place, scroller }: UseReadPlace): void {
  const draw = useEffectEvent((number: number) => drawPage?.(number))
  useEffect(() => {
    if (!scroller) return undefined
    const left = new AbortController()
    const before = place.get()
    const pages = () => Array.from(scroller.querySelectorAll(`[${numberAttribute}]`))
    const numberOf = (page: Element) => Number(page.getAttribute(numberAttribute))
    const note = () => {
      const top = scroller.getBoundingClientRect().top
      for (const page of pages()) {
        const box = page.getBoundingClientRect()
        if (box.bottom <= top) continue
        place.set({ ...place.get(), page: numberOf(page), part: (top - box.top) / box.height })
        return
      }
    }
    async function goBack() {
      // The pages get their final size once the zoom has been applied.
      await nextFrame()
      await nextFrame()
      if (before && !left.signal.aborted) await draw(before.page)
      const signal = AbortSignal.any([left.signal, actsOn(scroller!.closest('[data-find-surface]') ?? scroller!, left.signal)])
      // The component may lay out the pages once more and then restore the old scroll position, so repeat this until the position is
      // stable.
      for (let frames = 0; before && frames < CALM_FRAMES && !signal.aborted; frames++) {
        const page = pages().find((one) => numberOf(one) === before.page) ?? pages().at(-1)
        const box = page?.getBoundingClientRect()
        const top = box ? box.top + before.part * box.height - scroller!.getBoundingClientRect().top : 0
        const last = scroller!.scrollTop
        if (Math.abs(top) > 1) scroller!.scrollBy({ behavior: 'instant', top })
        if (scroller!.scrollTop !== last) frames = 0
        await nextFrame()
      }
      if (left.signal.aborted) return
      scroller!.addEventListener('scroll', note, { passive: true, signal: left.signal })
    }
    void goBack()
    return () => left.abort()
  }, [numberAttribute, place, scroller])
}

/** Aborted as soon as the person does anything in that place, since it may scroll the view. */
function actsOn(place: Element, left: AbortSignal): AbortSignal {
  const acted = new AbortController()
  for (const type of ['keydown', 'pointerdown', 'wheel'])
    place.addEventListener(type, () => acted.abort(), { capture: true, passive: true, signal: left })
  return acted.signal
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
