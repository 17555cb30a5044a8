/** The steps of all zoom controls, in percent: for the interface, web pages and document viewers. */
export const ZOOM_LADDER_PERCENTS = [25, 33, 50, 67, 75, 80, 90, 100, 110, 125, 150, 175, 200, 250, 300, 400, 500] as const

/** The limits of the interface's own zoom, as factors. */
export const ZOOM_MIN = 0.5
export const ZOOM_MAX = 2
export const ZOOM_DEFAULT = 1

/** A zoom this close to a step counts as being on it. */
const ON_RUNG_PERCENT = 0.5

export type ZoomCommand = 'zoomIn' | 'zoomOut' | 'zoomReset'

/** Returns the next larger or smaller factor within the limits. After the last step, returns the limit itself. */
export function steppedZoom({ direction, factor, max, min }: { direction: 'in' | 'out'; factor: number; max: number; min: number }) {
  const percent = factor * 100
  const rungs = ZOOM_LADDER_PERCENTS.filter((rung) => rung >= min * 100 && rung <= max * 100)
  const next =
    direction === 'in' ? rungs.find((rung) => rung > percent + ON_RUNG_PERCENT) : rungs.findLast((rung) => rung < percent - ON_RUNG_PERCENT)
  return next === undefined ? (direction === 'in' ? max : min) : next / 100
}

/** Limits a stored or reported zoom to the range in which a window can be shown. */
export function clampZoom(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return ZOOM_DEFAULT
  return Math.min(ZOOM_MAX, Math.max(ZOOM_MIN, Math.round(value * 100) / 100))
}

export function appZoomAfter(command: ZoomCommand, factor: number): number {
  if (command === 'zoomReset') return ZOOM_DEFAULT
  return steppedZoom({ direction: command === 'zoomIn' ? 'in' : 'out', factor, max: ZOOM_MAX, min: ZOOM_MIN })
}
