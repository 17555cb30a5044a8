import { useCallback, useState } from 'react'

/** How long a thumbnail stays on screen before it asks for its picture: what is scrolled past costs nothing. */
const ASK_AFTER_MS = 120

/** What this window has asked for since it opened. Asked again, it is there at once. */
const asked = new Set<string>()

/** The address of a picture, once the element under `ref` has been on screen for a moment. */
export function useSeenSrc(url: string | undefined): {
  ref: (element: Element | null) => (() => void) | undefined
  src: string | undefined
} {
  const [settled, setSettled] = useState<string>()
  const src = url && (settled === url || asked.has(url)) ? url : undefined
  const awaited = src === undefined ? url : undefined
  const ref = useCallback(
    (element: Element | null) => {
      if (!element || !awaited) return undefined
      return onceSeen(element, () => {
        asked.add(awaited)
        setSettled(awaited)
      })
    },
    [awaited],
  )
  return { ref, src }
}

type Watched = { onStay: () => void; timer?: ReturnType<typeof setTimeout> }
const watched = new Map<Element, Watched>()
let observer: IntersectionObserver | undefined

/** One observer watches all thumbnails of the window. */
function onceSeen(element: Element, onStay: () => void): () => void {
  observer ??= new IntersectionObserver((entries) => {
    for (const { isIntersecting, target } of entries) {
      const one = watched.get(target)
      if (!one) continue
      clearTimeout(one.timer)
      if (isIntersecting) one.timer = setTimeout(one.onStay, ASK_AFTER_MS)
    }
  })
  watched.set(element, { onStay })
  observer.observe(element)
  return () => {
    clearTimeout(watched.get(element)?.timer)
    watched.delete(element)
    observer?.unobserve(element)
  }
}
