import { useEffect, useEffectEvent, useState } from 'react'
import { useCommentPlaces } from '../comments/comment-selection-context.ts'
import { pageNumberIn } from '../comments/locate-in-markup.ts'
import { useKeptReading, type KeptReading } from '../../../../common/tabs/places/left-place.ts'

/** How far down a page the person is reading, as a fraction of its height, so that it holds at any zoom. */
type ReadPlace = { page: number; part: number; zoom?: number | undefined }

/** How many frames a scroll position has to stay unchanged to count as final. */
const CALM_FRAMES = 6
/** A layout that is never calm must not keep scrolling under the person's eyes. */
const MAX_FRAMES = 120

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

/** Remembers where the person is reading, and returns there. A link to one of the pages leads to that instead. */
export function useReadPlace({ drawPage, numberAttribute, place, scroller }: UseReadPlace): void {
  const draw = useEffectEvent((number: number) => drawPage?.(number))
  const [isBack, setBack] = useState(false)
  const show = (location: string) => {
    const page = pageNumberIn(location, numberAttribute)
    if (scroller && page !== undefined) void goTo({ drawPage, numberAttribute, place: { page, part: 0 }, scroller })
  }
  useCommentPlaces(isBack ? { show } : {})
  useEffect(() => {
    if (!scroller) return undefined
    const left = new AbortController()
    const before = place.get()
    const note = () => {
      const top = scroller.getBoundingClientRect().top
      for (const page of scroller.querySelectorAll(`[${numberAttribute}]`)) {
        const box = page.getBoundingClientRect()
        if (box.bottom <= top) continue
        place.set({ ...place.get(), page: Number(page.getAttribute(numberAttribute)), part: (top - box.top) / box.height })
        return
      }
    }
    async function goBack() {
      // The pages get their final size once the zoom has been applied.
      await nextFrame()
      await nextFrame()
      if (before) await goTo({ drawPage: draw, left: left.signal, numberAttribute, place: before, scroller: scroller! })
      if (left.signal.aborted) return
      scroller!.addEventListener('scroll', note, { passive: true, signal: left.signal })
      setBack(true)
    }
    void goBack()
    return () => left.abort()
  }, [numberAttribute, place, scroller])
}

type Goal = {
  drawPage: ((number: number) => Promise<unknown> | undefined) | undefined
  /** Aborted when the document is closed. */
  left?: AbortSignal
  numberAttribute: string
  place: ReadPlace
  scroller: HTMLElement
}

async function goTo({ drawPage, left, numberAttribute, place, scroller }: Goal): Promise<void> {
  const over = new AbortController()
  const isOver = left ? AbortSignal.any([left, over.signal]) : over.signal
  if (!isOver.aborted) await drawPage?.(place.page)
  const acted = actsOn(scroller.closest('[data-find-surface]') ?? scroller, isOver)
  // The component may lay out the pages once more and then restore the old scroll position, so repeat this until the position is stable.
  for (let frames = 0, all = 0; frames < CALM_FRAMES && all < MAX_FRAMES && !isOver.aborted && !acted.aborted; frames++, all++) {
    const pages = Array.from(scroller.querySelectorAll(`[${numberAttribute}]`))
    const page = pages.find((one) => Number(one.getAttribute(numberAttribute)) === place.page) ?? pages.at(-1)
    const box = page?.getBoundingClientRect()
    // Boxes are measured in the window's pixels, and scrolling counts in those of the zoomed document.
    const top = box ? (box.top + place.part * box.height - scroller.getBoundingClientRect().top) / scroller.currentCSSZoom : 0
    const last = scroller.scrollTop
    if (Math.abs(top) > 1) scroller.scrollBy({ behavior: 'instant', top })
    if (scroller.scrollTop !== last) frames = 0
    await nextFrame()
  }
  over.abort()
}

/** Aborted as soon as the person does anything in that place, since it may scroll the view. */
function actsOn(place: Element, left: AbortSignal): AbortSignal {
  const acted = new AbortController()
  for (const type of ['keydown', 'pointerdown', 'wheel'])
    place.addEventListener(type, () => acted.abort(), { capture: true, passive: true, signal: left })
  return acted.signal
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
