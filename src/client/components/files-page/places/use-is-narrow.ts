import { useLayoutEffect, useState } from 'react'

/** Under this width of the frame, in its own pixels, the places have no room beside the folder. */
const NARROW_FINDER_PX = 672

/** Whether a page's frame is too narrow for the places to stand beside the folder. Measured, since their toggle stands outside of it. */
export function useIsNarrow(frame: HTMLElement | null): boolean {
  const [isNarrow, setNarrow] = useState(false)
  useLayoutEffect(() => {
    if (!frame) return undefined
    const measure = () => setNarrow(frame.clientWidth < NARROW_FINDER_PX)
    measure()
    let next = 0
    // The places come and go by it, which changes what else is measured in this frame.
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
