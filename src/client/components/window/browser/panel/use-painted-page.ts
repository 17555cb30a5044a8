import { autoUpdate } from '@floating-ui/react-dom'
import { useAtomValue } from 'jotai'
import { useLayoutEffect } from 'react'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { claimGuest, releaseGuest } from '../../../../lib/guest-pool/pool.ts'
import { emulatedDevicesAtom } from './page-hosts.ts'

type PaintedPage = {
  targetId: BrowserTargetId
  isShown: boolean
  layer: number
  /** Another value says that the place has moved. */
  place?: string | number
}

/** The rounded lower corners of what the page stands in, which can't cut it. */
export const PAGE_CORNERS = '--page-corners'

/** Has the page painted where an element stands, wherever that goes, while it is shown. */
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
