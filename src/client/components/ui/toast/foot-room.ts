import { useLayoutEffect, useState } from 'react'
import { useSonner } from 'sonner'

/** A reply box whose lower edge is nearer to the window's than this stands where toasts do. */
const FOOT = 80

/**
 * The height of what a person writes in at the window's foot, where toasts up to `width` from the left would cover it. A toast
 * may speak of just that: "It’s back in the reply box." Measured on screen, while there are toasts.
 */
export function useFootRoom(width: number): number {
  const hasToasts = useSonner().toasts.length > 0
  const [room, setRoom] = useState(0)
  useLayoutEffect(() => {
    if (!hasToasts) return undefined
    const watched = new Set<Element>()
    const observer = new ResizeObserver(measure)
    function measure() {
      const columns = Array.from(document.querySelectorAll('[data-slot=composer]'), (box) => ({
        box,
        column: box.closest('[data-composer-column]') ?? box,
      }))
      // Watched once each: a box that goes or another tab's that comes up tells of itself by its size.
      for (const element of [document.documentElement, ...columns.map(({ column }) => column)]) {
        if (watched.has(element)) continue
        watched.add(element)
        observer.observe(element)
      }
      const covered = columns.filter(({ box }) => isAtFoot(box.getBoundingClientRect(), width))
      setRoom(Math.max(0, ...covered.map(({ column }) => innerHeight - column.getBoundingClientRect().top)))
    }
    measure()
    return () => observer.disconnect()
  }, [hasToasts, width])
  return room
}

const isAtFoot = ({ bottom, height, left }: DOMRect, width: number) => height > 0 && left < width && bottom > innerHeight - FOOT
