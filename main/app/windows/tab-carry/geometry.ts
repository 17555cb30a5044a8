import type { Bounds } from '@tesselwick/desktop/types/windows.ts'
import type { Point } from '../../../../src/shared/tab-carry.ts'

/** The height of the window's bar at normal zoom. */
const BAR_PX = 40
/** A tab over a strip stays there until it is this far away, so that it doesn't flicker at the edge. */
export const DOCKED_REACH_PX = 12
/** How far the pointer is below the top edge of a new window when a tab is dropped. */
const BELOW_WINDOW_TOP_PX = 20

export const stripBandHeight = (zoom: number): number => Math.round(BAR_PX * zoom)

/** A window on which a dragged tab can be dropped. */
type Candidate<Window> = { window: Window; bounds: Bounds; reach: number; isOwn?: boolean }
export type Phase<Window> = { kind: 'row' } | { kind: 'free' } | { kind: 'docked'; window: Window; landsAt?: number }

/** Returns where a point is relative to a window: on its strip, below it, or outside the window. */
export function placeOnWindow({ x, y }: Point, { left, top, width, height }: Bounds, band: number, reach = 0): 'band' | 'body' | 'off' {
  const isWithin = (by: number) => x >= left - by && x < left + width + by
  if (isWithin(reach) && y >= top - reach && y < top + band + reach) return 'band'
  return isWithin(0) && y >= top && y < top + height ? 'body' : 'off'
}

/** Returns what a dragged tab is over. `candidates` are sorted from front to back, because a window hides those behind it. */
export function phaseAt<Window>(point: Point, candidates: readonly Candidate<Window>[], band: number): Phase<Window> {
  for (const { bounds, isOwn = false, reach, window } of candidates) {
    const place = placeOnWindow(point, bounds, band, reach)
    if (place === 'band') return isOwn ? { kind: 'row' } : { kind: 'docked', window }
    if (place === 'body') return { kind: 'free' }
  }
  return { kind: 'free' }
}

/** Returns the place of a new window for a tab dropped outside all windows: under the pointer and entirely on the screen. */
export function boundsAtRelease({ x, y }: Point, size: Pick<Bounds, 'width' | 'height'>, workArea: Bounds): Bounds {
  const [width, height] = [Math.min(size.width, workArea.width), Math.min(size.height, workArea.height)]
  return heldWithin({ left: Math.round(x - width / 2), top: Math.round(y - BELOW_WINDOW_TOP_PX), width, height }, workArea)
}

/** Returns the bounds of a window that the pointer holds at a certain point. */
export function boundsUnderPointer({ x, y }: Point, grab: Point, { width, height }: Pick<Bounds, 'width' | 'height'>): Bounds {
  return { left: Math.round(x - grab.x), top: Math.round(y - grab.y), width, height }
}

function heldWithin(bounds: Bounds, area: Bounds): Bounds {
  const held = (at: number, from: number, room: number) => Math.max(from, Math.min(at, from + room))
  return {
    ...bounds,
    left: held(bounds.left, area.left, area.width - bounds.width),
    top: held(bounds.top, area.top, area.height - bounds.height),
  }
}
