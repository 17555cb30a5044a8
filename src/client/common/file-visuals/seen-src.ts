import { useCallback, useState } from 'react'

/** How long a thumbnail must be on screen before its picture is requested, so that scrolling past costs nothing. */
const ASK_AFTER_MS = 120

/** The URLs that this window has requested. They are cached, so they are shown at once. */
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

/** All thumbnails of the window share one observer. */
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
