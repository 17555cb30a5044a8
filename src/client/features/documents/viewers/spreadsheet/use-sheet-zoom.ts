import type { XlsxViewerController } from '@extend-ai/react-xlsx'
import { useContext, useEffect, useEffectEvent, useRef } from 'react'
import { AppZoomContext } from '../../../../kit/hooks/use-app-zoom-style.ts'

/** The zoom of the sheet shown, as a factor. Sheets are drawn in the screen's own pixels, so the component's zoom includes the app's. */
export function useSheetZoom({
  activeTabIndex,
  isLoading,
  maxZoomScale,
  minZoomScale,
  setZoomScale,
  tabs,
  zoomScale,
}: XlsxViewerController) {
  const appZoom = useContext(AppZoomContext)
  /** The app's zoom that each sheet's own includes so far. */
  const included = useRef(new Map<string, number>())
  const sheet = isLoading ? undefined : tabs[activeTabIndex]?.id
  const include = useEffectEvent((id: string) => {
    const before = included.current.get(id) ?? 1
    if (before !== appZoom) setZoomScale(Math.round((zoomScale * appZoom) / before))
    included.current.set(id, appZoom)
  })
  useEffect(() => {
    if (sheet !== undefined) include(sheet)
  }, [appZoom, sheet])
  const full = 100 * appZoom
  return {
    appZoom,
    max: maxZoomScale / full,
    min: minZoomScale / full,
    setZoom: (zoom: number) => setZoomScale(Math.round(zoom * full)),
    zoom: zoomScale / full,
  }
}
export type SheetZoom = ReturnType<typeof useSheetZoom>
