import { useEffectEvent, useLayoutEffect, useState } from 'react'
import { useCommentPlaces } from '../comments/comment-selection-context.ts'
import { pageNumberIn } from '../comments/locate-in-markup.ts'
import { useKeptReading, type KeptReading } from '../../../../common/tabs/places/left-place.ts'

/** How far down a page the person is reading, as a fraction of its height, so that it holds at any zoom. */
type PagePlace = { page: number; part: number }
/** Without `at`, the person reads from the beginning. */
type ReadPlace = { at?: PagePlace | undefined; zoom?: number | undefined }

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
    place.set({ ...place.get(), zoom })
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
  zoom: number
}

/**
 * Remembers where the person is reading, and returns there, also after each change of the zoom. A link to one of the pages leads to that
 * instead.
 */
export function useReadPlace({ drawPage, numberAttribute, place, scroller, zoom }: UseReadPlace): void {
  const draw = useEffectEvent((number: number) => drawPage?.(number))
  const [isBack, setBack] = useState(false)
  const show = (location: string) => {
    const page = pageNumberIn(location, numberAttribute)
    if (scroller && page !== undefined) void goTo({ at: { page, part: 0 }, drawPage, numberAttribute, scroller })
  }
  useCommentPlaces(isBack ? { show } : {})
  // Before the next frame, so that no other place is seen.
  useLayoutEffect(() => {
    if (!scroller) return undefined
    const left = new AbortController()
    const note = () => {
      if (scroller.scrollTop <= 0) return place.set({ zoom: place.get()?.zoom })
      const top = scroller.getBoundingClientRect().top
      for (const page of scroller.querySelectorAll(`[${numberAttribute}]`)) {
        const box = page.getBoundingClientRect()
        if (box.bottom <= top) continue
        const at = { page: Number(page.getAttribute(numberAttribute)), part: (top - box.top) / box.height }
        return place.set({ ...place.get(), at })
      }
    }
    async function goBack() {
      const at = place.get()?.at
      const hasActed = at && (await goTo({ at, drawPage: draw, left: left.signal, numberAttribute, scroller: scroller! }))
      if (left.signal.aborted) return
      if (hasActed) note()
      scroller!.addEventListener('scroll', note, { passive: true, signal: left.signal })
      setBack(true)
    }
    void goBack()
    return () => left.abort()
  }, [numberAttribute, place, scroller, zoom])
}

type Goal = {
  at: PagePlace
  drawPage: ((number: number) => Promise<unknown> | undefined) | undefined
  /** Aborted when the document is closed. */
  left?: AbortSignal
  numberAttribute: string
  scroller: HTMLElement
}

/** Returns whether the person did something before the view was there. */
async function goTo({ at, drawPage, left, numberAttribute, scroller }: Goal): Promise<boolean> {
  const over = new AbortController()
  const isOver = left ? AbortSignal.any([left, over.signal]) : over.signal
  if (!scroller.querySelector(`[${numberAttribute}="${at.page}"]`)) await drawPage?.(at.page)
  const acted = actsOn(scroller.closest('[data-find-surface]') ?? scroller, isOver)
  // The component applies a zoom some frames later, and may then restore the old scroll position, so repeat this until the position is stable.
  for (let frames = 0, all = 0; frames < CALM_FRAMES && all < MAX_FRAMES && !isOver.aborted && !acted.aborted; frames++, all++) {
    const pages = Array.from(scroller.querySelectorAll(`[${numberAttribute}]`))
    const page = pages.find((one) => Number(one.getAttribute(numberAttribute)) === at.page)
    // A version without that page shows its last one from its top: further down, that may be empty.
    const part = page ? at.part : 0
    const box = (page ?? pages.at(-1))?.getBoundingClientRect()
    // Boxes are measured in the window's pixels, and scrolling counts in those of the zoomed document.
    const top = box ? (box.top + part * box.height - scroller.getBoundingClientRect().top) / scroller.currentCSSZoom : 0
    const last = scroller.scrollTop
    if (Math.abs(top) > 1) scroller.scrollBy({ behavior: 'instant', top })
    if (scroller.scrollTop !== last) frames = 0
    await nextFrame()
  }
  over.abort()
  return acted.aborted
}

/** Keys that scroll, also together with Ctrl. Other shortcuts, such as those that zoom, don't. */
const SCROLL_KEYS = /^(?:Arrow|End|Home|Page)/

/** Aborted as soon as the person does anything in that place that may scroll the view. */
function actsOn(place: Element, left: AbortSignal): AbortSignal {
  const acted = new AbortController()
  const onAct = (event: Event) => {
    if (!(event instanceof KeyboardEvent && (event.ctrlKey || event.metaKey) && !SCROLL_KEYS.test(event.key))) acted.abort()
  }
  for (const type of ['keydown', 'pointerdown', 'wheel'])
    place.addEventListener(type, onAct, { capture: true, passive: true, signal: left })
  return acted.signal
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
