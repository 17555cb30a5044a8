import { useEffect, useState } from 'react'

type Heading = { element: HTMLElement; text: string; level: number }

/** Only visible headings. Some are just for screen readers, such as the one above footnotes. */
const HEADING_SELECTOR = ':is(h1, h2, h3, h4, h5, h6):not(.sr-only)'

function readHeadings(place: ParentNode, selector = HEADING_SELECTOR): Heading[] {
  return Array.from(place.querySelectorAll<HTMLElement>(selector)).flatMap((element) => {
    const text = element.textContent.trim()
    return text ? { element, text, level: Number(element.localName.slice(1)) } : []
  })
}

/** The headings within an element, from top to bottom. The array stays the same until a heading changes. */
export function useMarkdownHeadings(scroller: HTMLElement | null, selector?: string): readonly Heading[] {
  const [headings, setHeadings] = useState<readonly Heading[]>(NONE)
  useEffect(() => {
    if (!scroller) return undefined
    const read = () => {
      const next = readHeadings(scroller, selector)
      setHeadings((shown) => (areSame(shown, next) ? shown : next))
    }
    read()
    const frame = oncePerFrame(read)
    const within = selector ?? HEADING_SELECTOR
    const observer = new MutationObserver((records) => {
      if (records.some((record) => touchesHeading(record, within))) frame.ask()
    })
    observer.observe(scroller, { characterData: true, childList: true, subtree: true })
    return () => {
      observer.disconnect()
      frame.cancel()
    }
  }, [scroller, selector])
  return scroller ? headings : NONE
}

/** Most edits of a long text don't affect any heading. */
function touchesHeading({ addedNodes, removedNodes, target }: MutationRecord, selector: string): boolean {
  const element = target instanceof Element ? target : target.parentElement
  if (element?.closest(selector)) return true
  return [addedNodes, removedNodes].some((nodes) =>
    Array.from(nodes).some((node) => node instanceof Element && (node.matches(selector) || node.querySelector(selector) !== null)),
  )
}

const NONE: readonly Heading[] = []

const areSame = (some: readonly Heading[], others: readonly Heading[]) =>
  some.length === others.length &&
  some.every(({ element, level, text }, index) => {
    const other = others[index]
    return element === other.element && level === other.level && text === other.text
  })

type Reading = {
  count: number
  /** The position of a heading on screen, or undefined if it is collapsed. The positions increase with the index. */
  topOf: (index: number) => number | undefined
  /** The upper edge of the visible part. */
  top: number
  /** How far below the upper edge a heading counts as reached. */
  tolerance: number
  /** Set when scrolled to the end, because short sections there never reach the upper edge. */
  isAtEnd: boolean
}

/** The heading of the section being read. It is the last one reached, or the first one if none has been. */
function pickActiveHeading({ count, isAtEnd, tolerance, top, topOf }: Reading): number {
  if (isAtEnd || !count) return count - 1
  let [reached, end] = [0, count]
  while (end - reached > 1) {
    const middle = Math.floor((reached + end) / 2)
    let shown = middle
    while (shown > reached && topOf(shown) === undefined) shown--
    const place = topOf(shown)
    if (shown === reached || (place !== undefined && place <= top + tolerance)) reached = middle
    else end = shown
  }
  while (reached && topOf(reached) === undefined) reached--
  return reached
}

/** The index in `headings` of the section being read, or −1 without any headings. `tolerance` is in pixels on screen. */
export function useActiveHeading(headings: readonly Heading[], scroller: HTMLElement | null, tolerance: number): number {
  const [active, setActive] = useState(-1)
  useEffect(() => {
    if (!scroller) return undefined
    const measure = () => {
      const { clientHeight, scrollHeight, scrollTop } = scroller
      setActive(
        pickActiveHeading({
          count: headings.length,
          topOf: (index) => headings[index].element.getClientRects()[0]?.top,
          top: scroller.getBoundingClientRect().top,
          tolerance,
          isAtEnd: scrollTop > 0 && scrollTop + clientHeight >= scrollHeight - 1,
        }),
      )
    }
    measure()
    const frame = oncePerFrame(measure)
    const observer = new ResizeObserver(frame.ask)
    for (const element of [scroller, ...scroller.children]) observer.observe(element)
    scroller.addEventListener('scroll', frame.ask, { passive: true })
    return () => {
      observer.disconnect()
      scroller.removeEventListener('scroll', frame.ask)
      frame.cancel()
    }
  }, [headings, scroller, tolerance])
  return headings.length ? Math.min(active, headings.length - 1) : -1
}

/** Runs the work once on the next frame, however often it is requested. */
function oncePerFrame(work: () => void): { ask: () => void; cancel: () => void } {
  let pending = 0
  return {
    ask: () => {
      pending ||= requestAnimationFrame(() => {
        pending = 0
        work()
      })
    },
    cancel: () => cancelAnimationFrame(pending),
  }
}
