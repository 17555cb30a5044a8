/*
 * Steps or sets the interface zoom and, while the pointer rests on the control, shows a sample of
 * the new text size. The zoom before the first step is held for comparison until the pointer
 * leaves.
 */
import { useAtom } from 'jotai'
import { useEffect, useRef } from 'react'
import { appZoomAfter, ZOOM_MAX, ZOOM_MIN, type ZoomCommand } from '../../../shared/zoom.ts'
import { zoomAtom } from '../../common/base/window-layout.ts'
import { ZoomLevelMenu, ZoomStepperControl } from '../../common/pictures/zoom-controls.tsx'
import { heldZoomAtom } from './held-zoom.ts'

/** Sets the zoom of the whole interface. */
export function ZoomStepper() {
  const [zoom, setZoom] = useAtom(zoomAtom)
  const [held, setHeld] = useAtom(heldZoomAtom)
  const control = useRef<HTMLDivElement>(null)
  // The atom outlives this component, so closing it under the pointer must clear the held value.
  useEffect(() => () => setHeld(undefined), [setHeld])
  const step = (command: ZoomCommand) => {
    // Keeps the first value over several steps: from 1 to 1.5 the sample is 1.5em, however many
    // clicks it took.
    if (control.current?.matches(':hover')) setHeld((held) => held ?? zoom)
    setZoom((now) => appZoomAfter(command, now))
  }
  return (
    <div className="relative" onPointerLeave={() => setHeld(undefined)} ref={control}>
      <ZoomStepperControl
        canZoomIn={zoom < ZOOM_MAX}
        canZoomOut={zoom > ZOOM_MIN}
        className="rounded-md inset-ring inset-ring-input"
        onZoomIn={() => step('zoomIn')}
        onZoomOut={() => step('zoomOut')}
        readout={<ZoomLevelMenu max={ZOOM_MAX} min={ZOOM_MIN} namesResetKey onSelect={setZoom} zoom={zoom} />}
      />
      {held !== undefined && held !== zoom && (
        <div className="pointer-events-none absolute top-full right-0 z-10 mt-2 rounded-md bg-popover px-2.5 py-1 text-sm whitespace-nowrap shadow-float-sm">
          <span style={{ fontSize: `${zoom / held}em` }}>Text is this large</span>
        </div>
      )}
    </div>
  )
}
