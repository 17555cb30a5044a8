import { useLayoutEffect, useState } from 'react'

/** Below this width of the frame, in its own pixels, the places don't fit beside the folder. */
const NARROW_FINDER_PX = 672

/**
 * Whether a page's frame is too narrow to show the places beside the folder. Measured in JavaScript, because the toggle of the places is
 * outside of the frame.
 */
export function useIsNarrow(frame: HTMLElement | null): boolean {
  const [isNarrow, setNarrow] = useState(false)
  useLayoutEffect(() => {
    if (!frame) return undefined
    const measure = () => setNarrow(frame.clientWidth < NARROW_FINDER_PX)
    measure()
    let next = 0
    // Wait for the next frame, because showing or hiding the places resizes other elements that are being measured in this one.
    const resized = new ResizeObserver(() => {
      cancelAnimationFrame(next)
      next = requestAnimationFrame(measure)
    })
    resized.observe(frame)
    return () => {
      cancelAnimationFrame(next)
      resized.disconnect()
    }
  }, [frame])
  return isNarrow
}
