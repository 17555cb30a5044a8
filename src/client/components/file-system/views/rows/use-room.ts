import { useLayoutEffect, useState, type RefObject } from 'react'
import type { KnownRoom } from '../../../name-fit/fit-box.ts'
import { observeWidth } from '../../../name-fit/layout-width.ts'
import { fontOf } from '../../../name-fit/text-width.ts'

/**
 * How wide an element is inside its scroll bar, in layout pixels, and what is written in it. Nothing before it was measured, which is
 * before anything is painted: rows are drawn then, with their names cut at once.
 */
export function useRoom(ref: RefObject<HTMLElement | null>): KnownRoom | undefined {
  const [room, setRoom] = useState<KnownRoom>()
  useLayoutEffect(() => {
    const element = ref.current
    if (!element) return undefined
    let font = fontOf(element)
    const measure = () => {
      const width = element.clientWidth
      // In a hidden tab it keeps the width that it had.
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

/** What a name may take of a room, of which `taken` pixels are something else's. */
export const roomFor = ({ font, width }: KnownRoom, taken: number): KnownRoom => ({ font, width: width - taken - ROUNDING })
/** What layouts may round away. */
const ROUNDING = 0.5
