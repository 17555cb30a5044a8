import { useAtom, useSetAtom } from 'jotai'
import { useEffect, useRef } from 'react'
import { appZoomAfter, ZOOM_MAX, ZOOM_MIN, type ZoomCommand } from '../../../shared/zoom.ts'
import { zoomAtom } from '../../common/base/window-layout.ts'
import { ZoomLevelMenu, ZoomStepperControl } from '../../common/pictures/zoom-controls.tsx'
import { heldZoomAtom } from './held-zoom.ts'

/** Sets the zoom of the whole interface. */
export function ZoomStepper() {
  const [zoom, setZoom] = useAtom(zoomAtom)
  const setHeld = useSetAtom(heldZoomAtom)
  const control = useRef<HTMLDivElement>(null)
  useEffect(() => () => setHeld(undefined), [setHeld])
  const step = (command: ZoomCommand) => {
    if (control.current?.matches(':hover')) setHeld((held) => held ?? zoom)
    setZoom((now) => appZoomAfter(command, now))
  }
  return (
    <div onPointerLeave={() => setHeld(undefined)} ref={control}>
      <ZoomStepperControl
        canZoomIn={zoom < ZOOM_MAX}
        canZoomOut={zoom > ZOOM_MIN}
        className="rounded-md inset-ring inset-ring-input"
        onZoomIn={() => step('zoomIn')}
        onZoomOut={() => step('zoomOut')}
        readout={<ZoomLevelMenu max={ZOOM_MAX} min={ZOOM_MIN} namesResetKey onSelect={setZoom} zoom={zoom} />}
      />
    </div>
  )
}
