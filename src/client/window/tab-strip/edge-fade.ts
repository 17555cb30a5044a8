import { useEffect, useRef, type RefObject } from 'react'

/** The greatest width of the fade at a row's ends. It must match the styles. */
export const FADE_PX = 24

type Faded = { lifted?: string; scrolls?: boolean }

/** Sets how far a row's ends fade. Returns whether a dragged element extends beyond one of them. */
function fadeEnds(row: HTMLElement, { lifted, scrolls = false }: Faded): boolean {
  let start = scrolls ? row.scrollLeft : 0
  let end = scrolls ? row.scrollWidth - row.clientWidth - row.scrollLeft : 0
  let isPast = false
  if (lifted) {
    const box = row.getBoundingClientRect()
    const zoom = box.width / row.offsetWidth || 1
    for (const element of row.querySelectorAll(lifted)) {
      const { left, right } = element.getBoundingClientRect()
      const [before, after] = [(box.left - left) / zoom, (right - box.right) / zoom]
      isPast ||= before >= 1 || after >= 1
      start = Math.max(start, before)
      end = Math.max(end, after)
    }
  }
  const [first, last] = [start, end].map((fade) => (fade < 1 ? 0 : Math.round(fade)))
  row.toggleAttribute('data-edge-fade', Boolean(first || last))
  for (const [name, fade] of [['--edge-fade-start', first] as const, ['--edge-fade-end', last] as const]) {
    if (first || last) row.style.setProperty(name, `${fade}px`)
    else row.style.removeProperty(name)
  }
  return isPast
}

/** Fades the ends of a row while something extends beyond them. `lifted` selects the dragged element, and is set only during a drag. */
export function useEdgeFade(rowRef: RefObject<HTMLElement | null>, { lifted, scrolls = false }: Faded): void {
  const wasLifted = useRef<string>(undefined)
  useEffect(() => {
    const row = rowRef.current
    if (!row) return undefined
    // Keep following an element that was dropped beyond an end until it is back in the row.
    const followed = lifted ?? wasLifted.current
    wasLifted.current = lifted
    const stop = new AbortController()
    const rest = () => fadeEnds(row, { scrolls })
    if (followed) {
      let frame = 0
      const follow = () => {
        if (fadeEnds(row, { lifted: followed, scrolls }) || lifted) frame = requestAnimationFrame(follow)
      }
      follow()
      stop.signal.addEventListener('abort', () => cancelAnimationFrame(frame))
    } else rest()
    if (scrolls && !lifted) {
      row.addEventListener('scroll', rest, { passive: true, signal: stop.signal })
      const sizes = new ResizeObserver(rest)
      sizes.observe(row)
      if (row.firstElementChild) sizes.observe(row.firstElementChild)
      stop.signal.addEventListener('abort', () => sizes.disconnect())
    }
    return () => stop.abort()
  }, [lifted, rowRef, scrolls])
}
