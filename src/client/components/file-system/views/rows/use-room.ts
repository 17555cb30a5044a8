import { useLayoutEffect, useState, type RefObject } from 'react'
import { flushSync } from 'react-dom'

/** How wide an element is inside its scroll bar, in layout pixels; nothing before it was measured. */
export function useRoom(ref: RefObject<HTMLElement | null>): number | undefined {
  const [room, setRoom] = useState<number>()
  useLayoutEffect(() => {
    const element = ref.current
    if (!element) return undefined
    setRoom(element.clientWidth)
    // In the frame that gave it another width.
    const resized = new ResizeObserver(() => flushSync(() => setRoom(element.clientWidth)))
    resized.observe(element)
    return () => resized.disconnect()
  }, [ref])
  return room
}
