import { useAtom } from 'jotai'
import { appZoomAfter, ZOOM_MAX, ZOOM_MIN } from '../../../shared/zoom.ts'
import { zoomAtom } from '../../common/base/window-layout.ts'
import { ZoomLevelMenu, ZoomStepperControl } from '../../common/pictures/zoom-controls.tsx'

/** Sets the zoom of the whole interface. */
export function ZoomStepper() {
  const [zoom, setZoom] = useAtom(zoomAtom)
  return (
    <ZoomStepperControl
      canZoomIn={zoom < ZOOM_MAX}
      canZoomOut={zoom > ZOOM_MIN}
      className="rounded-md inset-ring inset-ring-input"
      onZoomIn={() => setZoom((now) => appZoomAfter('zoomIn', now))}
      onZoomOut={() => setZoom((now) => appZoomAfter('zoomOut', now))}
      readout={<ZoomLevelMenu max={ZOOM_MAX} min={ZOOM_MIN} namesResetKey onSelect={setZoom} zoom={zoom} />}
    />
  )
}
