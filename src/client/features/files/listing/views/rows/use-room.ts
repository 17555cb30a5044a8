import { useLayoutEffect, useState, type RefObject } from 'react'
import type { KnownRoom } from '../../../../../kit/name-fit/fit-box.ts'
import { observeWidth } from '../../../../../kit/name-fit/layout-width.ts'
import { fontOf } from '../../../../../kit/name-fit/text-width.ts'

/**
 * An element's inner width in layout pixels, and its font. Undefined until it has been measured. That happens before the first paint, so
 * rows are first rendered with their names already shortened.
 */
export function useRoom(ref: RefObject<HTMLElement | null>): KnownRoom | undefined {
  const [room, setRoom] = useState<KnownRoom>()
  useLayoutEffect(() => {
    const element = ref.current
    if (!element) return undefined
    let font = fontOf(element)
    const measure = () => {
      const width = element.clientWidth
      // An element in a hidden tab measures 0, so keep its last width.
      if (width) setRoom((last) => (last?.width === width && last.font === font ? last : { font, width }))
    }
    measure()
    const onFonts = () => {
      font = fontOf(element)
      measure()
    }
    document.fonts.addEventListener('loadingdone', onFonts)
    const stopObserving = observeWidth(element, measure)
    return () => {
      document.fonts.removeEventListener('loadingdone', onFonts)
      stopObserving()
    }
  }, [ref])
  return room
}

/** The space left for a name after `taken` pixels are used by something else. */
export const roomFor = ({ font, width }: KnownRoom, taken: number): KnownRoom => ({ font, width: width - taken - ROUNDING })
/** Layouts may round a width by this much. */
const ROUNDING = 0.5
