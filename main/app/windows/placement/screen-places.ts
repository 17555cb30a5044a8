import { MAX_UNMAXIMIZED_FRACTION } from '@tesselwick/desktop/system/running-desktop.ts'
import type { Screen } from '@tesselwick/desktop/types/system.ts'
import type { Bounds } from '@tesselwick/desktop/types/windows.ts'

// Computes where windows fit on the existing screens. If no screen is known, places don't change.

/** If less of a window than this is visible, it can't be grabbed. */
const MIN_VISIBLE_PX = 64
const CASCADE_PX = 28
/** Windows counts borders that nobody sees to a window's bounds, so those of a window at the edge of the screen lie beyond it. */
const UNSEEN_BORDER_PX = 8

export type Size = Pick<Bounds, 'width' | 'height'>
type Point = { x: number; y: number }

/** Whether enough of the window is visible on that display. */
export function isWindowWithinBounds(window: Bounds, display: Bounds): boolean {
  const { across, down } = overlapOf(window, display)
  return across >= MIN_VISIBLE_PX && down >= MIN_VISIBLE_PX
}

/** Whether all of the window is on a screen. It may span several. */
export function isWhollyOnScreens({ left, top, width, height }: Bounds, screens: readonly Screen[]): boolean {
  const across = [left + UNSEEN_BORDER_PX, left + width - UNSEEN_BORDER_PX]
  const down = [top + UNSEEN_BORDER_PX, top + height - UNSEEN_BORDER_PX]
  return across.every((x) => down.every((y) => screens.some(({ bounds }) => distanceTo(bounds, { x, y }) === 0)))
}

/** Returns the screen that shows most of the bounds, or else the nearest one. */
export function bestScreenFor(bounds: Bounds, screens: readonly Screen[]): Screen | undefined {
  const shown = (screen: Screen) => {
    const { across, down } = overlapOf(bounds, screen.bounds)
    return Math.max(0, across) * Math.max(0, down)
  }
  const best = screens.toSorted((one, other) => shown(other) - shown(one))[0]
  if (best && shown(best) > 0) return best
  return screenNearest({ x: bounds.left + bounds.width / 2, y: bounds.top + bounds.height / 2 }, screens)
}

/** Returns the place of a window without a remembered one: the middle of the screen with the pointer. */
export function getDefaultState(size: Size, screens: readonly Screen[], pointer?: Point): Size & Partial<Bounds> {
  const screen = pointer ? screenNearest(pointer, screens) : (screens.find(({ isPrimary }) => isPrimary) ?? screens[0])
  if (!screen) return size
  const { workArea } = screen
  const width = Math.min(size.width, workArea.width)
  const height = Math.min(size.height, workArea.height)
  return {
    left: workArea.left + Math.round((workArea.width - width) / 2),
    top: workArea.top + Math.round((workArea.height - height) / 2),
    width,
    height,
  }
}

/** Moves and shrinks bounds to fit into the work area of the best matching screen. */
export function keepBoundsOnScreen(bounds: Bounds, screens: readonly Screen[]): Bounds {
  const workArea = bestScreenFor(bounds, screens)?.workArea
  if (!workArea) return bounds
  const width = Math.min(bounds.width, workArea.width)
  const height = Math.min(bounds.height, workArea.height)
  return {
    left: Math.min(Math.max(bounds.left, workArea.left), workArea.left + workArea.width - width),
    top: Math.min(Math.max(bounds.top, workArea.top), workArea.top + workArea.height - height),
    width,
    height,
  }
}

/** Shrinks bounds, keeping their proportions, until the desktop doesn't maximize the window automatically. */
export function shrinkBelowAutoMaximize(bounds: Bounds, workArea: Size): Bounds {
  const limit = workArea.width * workArea.height * MAX_UNMAXIMIZED_FRACTION
  const area = bounds.width * bounds.height
  if (area <= limit) return bounds
  const scale = Math.sqrt(limit / area)
  return { ...bounds, width: Math.floor(bounds.width * scale), height: Math.floor(bounds.height * scale) }
}

/** Returns bounds slightly offset from the window in front. At the edge of the screen, starts again at the top left. */
export function cascadedFrom(front: Bounds, screens: readonly Screen[]): Bounds {
  const next = { ...front, left: front.left + CASCADE_PX, top: front.top + CASCADE_PX }
  const workArea = bestScreenFor(front, screens)?.workArea
  if (!workArea) return next
  const fitsAcross = next.left + next.width <= workArea.left + workArea.width
  const fitsDown = next.top + next.height <= workArea.top + workArea.height
  return keepBoundsOnScreen({ ...next, left: fitsAcross ? next.left : workArea.left, top: fitsDown ? next.top : workArea.top }, screens)
}

const overlapOf = (one: Bounds, other: Bounds) => ({
  across: Math.min(one.left + one.width, other.left + other.width) - Math.max(one.left, other.left),
  down: Math.min(one.top + one.height, other.top + other.height) - Math.max(one.top, other.top),
})

const distanceTo = ({ left, top, width, height }: Bounds, { x, y }: Point) =>
  Math.hypot(Math.max(left - x, 0, x - left - width), Math.max(top - y, 0, y - top - height))

export const screenNearest = (point: Point, screens: readonly Screen[]): Screen | undefined =>
  screens.toSorted((one, other) => distanceTo(one.bounds, point) - distanceTo(other.bounds, point))[0]
