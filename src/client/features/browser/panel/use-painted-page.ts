import { autoUpdate } from '@floating-ui/react-dom'
import { useAtomValue } from 'jotai'
import { useLayoutEffect } from 'react'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { claimGuest, releaseGuest } from '../../../common/pages/pool.ts'
import { emulatedDevicesAtom } from './page-hosts.ts'

type PaintedPage = {
  targetId: BrowserTargetId
  isShown: boolean
  layer: number
  /** Change this when the place has moved. */
  place?: string | number
}

/** The radius of the lower corners around a page. The page has to round itself, because the surrounding element can't clip it. */
export const PAGE_CORNERS = '--page-corners'

/** Draws the page over an element while it is shown, and follows the element when it moves. */
export function usePaintedPage(element: HTMLElement | null, { isShown, layer, place, targetId }: PaintedPage): void {
  const device = useAtomValue(emulatedDevicesAtom)[targetId]
  useLayoutEffect(() => {
    if (!element || !isShown) return undefined
    const owner = {}
    const since = performance.now()
    const bottomRadius = getComputedStyle(element).getPropertyValue(PAGE_CORNERS)
    const follow = () => {
      const { height, width, x, y } = element.getBoundingClientRect()
      const bounds = { height, width, x, y }
      const renderedSize = device && { height: device.height, width: device.width }
      if (height && width)
        claimGuest(targetId, owner, { bounds, layer, since, ...(bottomRadius && { bottomRadius }), ...(renderedSize && { renderedSize }) })
      else releaseGuest(targetId, owner)
    }
    const stop = autoUpdate(element, element, follow)
    return () => {
      stop()
      releaseGuest(targetId, owner)
    }
  }, [device, element, isShown, layer, place, targetId])
}
