/**
 * The position of a picture in its pane. At `scale` 1 the whole picture fits into the pane. `x` and `y` are the offset from the pane's
 * centre to the picture's. All lengths are layout pixels, before the interface's own zoom.
 */
export type PanzoomView = { scale: number; x: number; y: number }
type Point = { x: number; y: number }

export type PanzoomBox = {
  /** The size of the fitted picture. */
  width: number
  height: number
  maxScale: number
  /** The scale at which one pixel of the picture covers one of the screen. Missing while the picture's size is unknown. */
  actualScale?: number
}

export const FITTED: PanzoomView = { scale: 1, x: 0, y: 0 }
const MIN_SCALE = 1
export const ZOOMED_IN_THRESHOLD = 1.01
const MAX_ZOOM = 8
const ZOOM_STEP = 1.5

export const isZoomedIn = ({ scale }: PanzoomView): boolean => scale > ZOOMED_IN_THRESHOLD
const heldScale = (scale: number, { maxScale }: PanzoomBox) => Math.min(Math.max(scale, MIN_SCALE), maxScale)

/**
 * Returns the view at another scale in which the part of the picture under `point` stays where it is. `point` is measured from the pane's
 * centre.
 */
export function zoomedAt({ box, point, scale, view }: { box: PanzoomBox; point: Point; scale: number; view: PanzoomView }): PanzoomView {
  const held = heldScale(scale, box)
  const ratio = held / view.scale
  return { scale: held, x: point.x - ratio * (point.x - view.x), y: point.y - ratio * (point.y - view.y) }
}

export const pannedBy = (view: PanzoomView, by: Point): PanzoomView => ({ ...view, x: view.x + by.x, y: view.y + by.y })

/**
 * Keeps a view within its pane. The picture always covers the area that it has when fitted. So zooming in never moves the part under the
 * pointer, even if the picture is still smaller than the pane, and zooming out ends with the fitted picture.
 */
export function settleView(view: PanzoomView, box: PanzoomBox): PanzoomView {
  const scale = heldScale(view.scale, box)
  const within = (offset: number, length: number) => {
    const reach = (length * (scale - 1)) / 2
    return Math.min(Math.max(offset, -reach), reach)
  }
  return { scale, x: within(view.x, box.width), y: within(view.y, box.height) }
}

/** Returns the scale one step in or out. The steps always include the picture's actual size. */
export function stepScale({ box, direction, scale }: { box: PanzoomBox; direction: 'in' | 'out'; scale: number }): number {
  const step = direction === 'in' ? scale * ZOOM_STEP : scale / ZOOM_STEP
  const { actualScale } = box
  const passes = actualScale !== undefined && Math.min(scale, step) < actualScale && actualScale < Math.max(scale, step)
  return passes ? actualScale : step
}

type Sizes = {
  fittedWidth: number
  fittedHeight: number
  naturalWidth: number
  paneWidth: number
  paneHeight: number
  appZoom: number
  devicePixelRatio: number
}

function getActualScale({ appZoom, devicePixelRatio, fittedWidth, naturalWidth, paneWidth }: Omit<Sizes, 'paneHeight' | 'fittedHeight'>) {
  if (!naturalWidth || !fittedWidth || !paneWidth) return undefined
  return naturalWidth / (fittedWidth * appZoom * devicePixelRatio)
}

/** A picture can be zoomed to `MAX_ZOOM` times its actual size. A small one can always be zoomed until it fills the pane. */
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
