/** The rungs of every zoom stepper, in percent: the interface, pages and document viewers. */
export const ZOOM_LADDER_PERCENTS = [25, 33, 50, 67, 75, 80, 90, 100, 110, 125, 150, 175, 200, 250, 300, 400, 500] as const

/** The bounds of the interface's own zoom, as factors. */
export const ZOOM_MIN = 0.5
export const ZOOM_MAX = 2
export const ZOOM_DEFAULT = 1

/** A level this near to a rung counts as standing on it. */
const ON_RUNG_PERCENT = 0.5

export type ZoomCommand = 'zoomIn' | 'zoomOut' | 'zoomReset'

/** The next factor up or down the ladder within the bounds; at the last rung, the bound itself. */
export function steppedZoom({ direction, factor, max, min }: { direction: 'in' | 'out'; factor: number; max: number; min: number }) {
  const percent = factor * 100
  const rungs = ZOOM_LADDER_PERCENTS.filter((rung) => rung >= min * 100 && rung <= max * 100)
  const next =
    direction === 'in' ? rungs.find((rung) => rung > percent + ON_RUNG_PERCENT) : rungs.findLast((rung) => rung < percent - ON_RUNG_PERCENT)
  return next === undefined ? (direction === 'in' ? max : min) : next / 100
}

/** A kept or reported interface zoom, held to what a window can be drawn at. */
export function clampZoom(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return ZOOM_DEFAULT
  return Math.min(ZOOM_MAX, Math.max(ZOOM_MIN, Math.round(value * 100) / 100))
}

export function appZoomAfter(command: ZoomCommand, factor: number): number {
  if (command === 'zoomReset') return ZOOM_DEFAULT
  return steppedZoom({ direction: command === 'zoomIn' ? 'in' : 'out', factor, max: ZOOM_MAX, min: ZOOM_MIN })
}
