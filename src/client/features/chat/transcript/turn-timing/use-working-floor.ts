import { useLayoutEffect, useRef, type RefObject } from 'react'
import { useReducedMotion } from '../../../../kit/hooks/use-reduced-motion.ts'
import { FOLD_TRANSITION } from '../../../../kit/tools/motion.ts'

/** Keeps a working turn at its greatest height so far, so that the end of the transcript doesn't move up and down with every step. */
export function useWorkingFloor(isWorking: boolean): RefObject<HTMLDivElement | null> {
  const ref = useRef<HTMLDivElement>(null)
  const isReduced = useReducedMotion()
  useLayoutEffect(() => {
    const element = ref.current
    if (!element) return undefined
    if (!isWorking) {
      if (!element.style.minHeight) return undefined
      const { duration, ease } = FOLD_TRANSITION
      element.style.transition = isReduced ? '' : `min-height ${duration}s cubic-bezier(${ease.join()})`
      element.style.minHeight = '0px'
      return undefined
    }
    element.style.transition = ''
    let tallest = 0
    let width = 0
    const sizes = new ResizeObserver((entries) => {
      const size = entries.at(-1)?.borderBoxSize[0]
      if (!size) return
      let height = size.blockSize
      if (size.inlineSize !== width) {
        // At another width, such as after a zoom, lines wrap differently, and the old height could leave a gap.
        width = size.inlineSize
        tallest = 0
        element.style.minHeight = ''
        height = element.getBoundingClientRect().height / element.currentCSSZoom
      }
      if (height <= tallest) return
      tallest = height
      // Don't round this up: that would resize the element again within the frame that measures it.
      element.style.minHeight = `${height}px`
    })
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [isReduced, isWorking])
  return ref
}
