/*
 * Turns stepper clicks and picks from a level menu into zoom factors for the caller. It keeps no
 * factor itself, so the readout moves only when a new zoom comes back in.
 */
import { steppedZoom } from '../../../../../shared/zoom.ts'
import { ZoomLevelMenu, ZoomStepperControl } from '../../../document-viewers/toolbar/zoom-controls.tsx'
import { PAGE_ZOOM } from '../../commands/page-chords.ts'

/** A page's zoom, as a row of its menu. */
export function PageZoomRow({ onZoom, zoom }: { onZoom: (factor: number) => void; zoom: number }) {
  // Steps from the current factor within PAGE_ZOOM, the same limits that switch the buttons off at
  // either end.
  const step = (direction: 'in' | 'out') => onZoom(steppedZoom({ direction, factor: zoom, ...PAGE_ZOOM }))
  return (
    <div className="flex items-center justify-between gap-4 pl-2 text-sm">
      Zoom
      <ZoomStepperControl
        canZoomIn={zoom < PAGE_ZOOM.max}
        canZoomOut={zoom > PAGE_ZOOM.min}
        onZoomIn={() => step('in')}
        onZoomOut={() => step('out')}
        readout={<ZoomLevelMenu {...PAGE_ZOOM} nested onSelect={onZoom} zoom={zoom} />}
        size="sm"
        tabIndex={-1}
      />
    </div>
  )
}
