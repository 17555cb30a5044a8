import { useLayoutEffect, useState } from 'react'
import { useSonner } from 'sonner'

/** What has its lower edge nearer to the window's than this stands where toasts do. */
const FOOT = 80
/** A reply box, and what an archived chat has in its place. */
const AT_A_CHATS_FOOT = '[data-slot=composer], [data-slot=archived-foot]'

/**
 * The height of what a person uses at a chat's foot, where toasts up to `width` from the left would cover it. A toast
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
      const columns = Array.from(document.querySelectorAll(AT_A_CHATS_FOOT), (box) => ({
        box,
        column: box.closest('[data-composer-column]') ?? box,
      }))
      // Watched once each: a box that goes or another tab's that comes up tells of itself by its size.
      for (const element of [document.documentElement, ...columns.map(({ column }) => column)]) {
        if (watched.has(element)) continue
        watched.add(element)
        observer.observe(element)
      }
      const covered = columns.filter(
        // In a narrow window, tabs beside a chat leave it no width.
        ({ box, column }) => column.getBoundingClientRect().width >= 1 && isAtFoot(box.getBoundingClientRect(), width),
      )
      setRoom(Math.max(0, ...covered.map(({ column }) => innerHeight - column.getBoundingClientRect().top)))
    }
    measure()
    return () => observer.disconnect()
  }, [hasToasts, width])
  return room
}

const isAtFoot = ({ bottom, height, left }: DOMRect, width: number) => height > 0 && left < width && bottom > innerHeight - FOOT
