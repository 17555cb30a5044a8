import { useLayoutEffect, useRef, type RefObject } from 'react'

const SHIFT_MS = 260
const SHIFT_PX = 24

/** Slides the column's content when its project changes: in from the right, and back from the left. Nothing re-renders for it. */
export function useProjectShift(element: RefObject<HTMLElement | null>, project: string | undefined): void {
  const before = useRef(project)
  useLayoutEffect(() => {
    if (before.current === project) return
    before.current = project
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return
    const from = project === undefined ? -SHIFT_PX : SHIFT_PX
    element.current?.animate(
      [
        { opacity: 0, transform: `translateX(${from}px)` },
        { opacity: 1, transform: 'none' },
      ],
      {
        duration: SHIFT_MS,
        easing: 'cubic-bezier(0.2, 0.8, 0.2, 1)',
      },
    )
  }, [element, project])
}
