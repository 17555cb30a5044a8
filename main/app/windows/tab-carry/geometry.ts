import type { Bounds } from '@tesselwick/desktop/types/windows.ts'
import type { Point } from '../../../../src/shared/tab-carry.ts'

/** The window's bar, at a zoom of 1. */
const BAR_PX = 40
/** A docked tab stays docked this far around the strip, so that it does not flicker at its edge. */
export const DOCKED_REACH_PX = 12
/** How far below a new window's top edge the pointer that let its tab go is. */
const BELOW_WINDOW_TOP_PX = 20

export const stripBandHeight = (zoom: number): number => Math.round(BAR_PX * zoom)

/** A window that a carried tab can lie on. */
type Candidate<Window> = { window: Window; bounds: Bounds; reach: number; isOwn?: boolean }
export type Phase<Window> = { kind: 'row' } | { kind: 'free' } | { kind: 'docked'; window: Window; landsAt?: number }

/** Where a point lies on a window: in the band of its strip, in what is below, or off it. */
export function placeOnWindow({ x, y }: Point, { left, top, width, height }: Bounds, band: number, reach = 0): 'band' | 'body' | 'off' {
  const isWithin = (by: number) => x >= left - by && x < left + width + by
  if (isWithin(reach) && y >= top - reach && y < top + band + reach) return 'band'
  return isWithin(0) && y >= top && y < top + height ? 'body' : 'off'
}

/** Where a tab that is off its row stands. `candidates` go from front to back: a window hides what lies behind it. */
export function phaseAt<Window>(point: Point, candidates: readonly Candidate<Window>[], band: number): Phase<Window> {
  for (const { bounds, isOwn = false, reach, window } of candidates) {
    const place = placeOnWindow(point, bounds, band, reach)
    if (place === 'band') return isOwn ? { kind: 'row' } : { kind: 'docked', window }
    if (place === 'body') return { kind: 'free' }
  }
  return { kind: 'free' }
}

/** A window for a tab that is let go in the open: under the pointer, and wholly on the screen. */
export function boundsAtRelease({ x, y }: Point, size: Pick<Bounds, 'width' | 'height'>, workArea: Bounds): Bounds {
  const [width, height] = [Math.min(size.width, workArea.width), Math.min(size.height, workArea.height)]
  return heldWithin({ left: Math.round(x - width / 2), top: Math.round(y - BELOW_WINDOW_TOP_PX), width, height }, workArea)
}

/** A window that is held at a place of its own. */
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
