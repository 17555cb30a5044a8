/**
 * Where a picture stands in its pane. At `scale` 1 the whole picture is fitted into the pane; `x` and `y` lead from the pane's centre
 * to the picture's. All lengths are layout pixels, before the interface's own zoom.
 */
export type PanzoomView = { scale: number; x: number; y: number }
type Point = { x: number; y: number }

export type PanzoomBox = {
  /** The picture as it is fitted. */
  width: number
  height: number
  maxScale: number
  /** The scale at which one pixel of the picture covers one of the device; nothing while the picture's size is not known. */
  actualScale?: number
}

export const FITTED: PanzoomView = { scale: 1, x: 0, y: 0 }
const MIN_SCALE = 1
/** Above this scale a picture counts as zoomed in. */
export const ZOOMED_IN_THRESHOLD = 1.01
const MAX_ZOOM = 8
const ZOOM_STEP = 1.5

export const isZoomedIn = ({ scale }: PanzoomView): boolean => scale > ZOOMED_IN_THRESHOLD
const heldScale = (scale: number, { maxScale }: PanzoomBox) => Math.min(Math.max(scale, MIN_SCALE), maxScale)

/** The view at another scale that leaves the spot of the picture under `point`, measured from the pane's centre, where it is. */
export function zoomedAt({ box, point, scale, view }: { box: PanzoomBox; point: Point; scale: number; view: PanzoomView }): PanzoomView {
  const held = heldScale(scale, box)
  const ratio = held / view.scale
  return { scale: held, x: point.x - ratio * (point.x - view.x), y: point.y - ratio * (point.y - view.y) }
}

export const movedBy = (view: PanzoomView, by: Point): PanzoomView => ({ ...view, x: view.x + by.x, y: view.y + by.y })

/**
 * Holds a view within its pane. The picture always covers the place that it has when fitted: so zooming in never has to move the spot
 * under the pointer, not even where the picture is still smaller than the pane, and zooming out ends in the fitted picture.
 */
export function settleView(view: PanzoomView, box: PanzoomBox): PanzoomView {
  const scale = heldScale(view.scale, box)
  const within = (offset: number, length: number) => {
    const reach = (length * (scale - 1)) / 2
    return Math.min(Math.max(offset, -reach), reach)
  }
  return { scale, x: within(view.x, box.width), y: within(view.y, box.height) }
}

/** The scale one step in or out. Steps always pass through the picture's actual size. */
export function stepScale({ box, direction, scale }: { box: PanzoomBox; direction: 'in' | 'out'; scale: number }): number {
  const step = direction === 'in' ? scale * ZOOM_STEP : scale / ZOOM_STEP
  const { actualScale } = box
  const passes = actualScale !== undefined && Math.min(scale, step) < actualScale && actualScale < Math.max(scale, step)
  return passes ? actualScale : step
}

type Sizes = {
  /** Of the picture as it is fitted. */
  fittedWidth: number
  fittedHeight: number
  /** Of the picture itself, in its own pixels. */
  naturalWidth: number
  paneWidth: number
  paneHeight: number
  /** The interface's own zoom. */
  appZoom: number
  devicePixelRatio: number
}

function getActualScale({ appZoom, devicePixelRatio, fittedWidth, naturalWidth, paneWidth }: Omit<Sizes, 'paneHeight' | 'fittedHeight'>) {
  if (!naturalWidth || !fittedWidth || !paneWidth) return undefined
  return naturalWidth / (fittedWidth * appZoom * devicePixelRatio)
}

/** A picture can be zoomed to `MAX_ZOOM` times its actual size, and a small one at least until it fills the pane. */
export function boxOf({ fittedHeight, fittedWidth, paneHeight, paneWidth, ...sizes }: Sizes): PanzoomBox {
  const actualScale = getActualScale({ ...sizes, fittedWidth, paneWidth })
  const isKnown = fittedWidth > 0 && fittedHeight > 0
  const filling = isKnown ? Math.min(paneWidth / fittedWidth, paneHeight / fittedHeight) : 1
  return {
    width: fittedWidth,
    height: fittedHeight,
    maxScale: isKnown ? Math.max(MAX_ZOOM * Math.max(1, actualScale ?? 1), filling) : 1,
    ...(actualScale !== undefined && { actualScale }),
  }
}
