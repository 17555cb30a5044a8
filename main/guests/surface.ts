import type { SurfaceSize } from '../../src/shared/browser/targets.ts'

const text = ({ width, height }: SurfaceSize) => `${width}x${height}`

/**
 * Why a page can't be laid out at the size that an agent wants; undefined if it can. A size over the budget is refused, not reduced: the
 * page would report the full size while its pictures show less.
 */
export function surfaceRefusal({ width, height }: SurfaceSize, budget: SurfaceSize | undefined): string | undefined {
  if (!Number.isFinite(width) || !Number.isFinite(height)) return 'Viewport width and height must be numbers.'
  if (width < 1 || height < 1) return 'Viewport width and height must be at least 1.'
  if (!budget) return 'The browser window has not reported its size yet. Retry in a moment.'
  if (width <= budget.width && height <= budget.height) return undefined
  return `A ${text({ width, height })} viewport is larger than this window can render. The most it can render right now is ${text(budget)}, and a larger app window raises that. Ask for that size or smaller; to capture more than a viewport, export the page to PDF instead: \`agent-browser pdf <path>\`.`
}

/** The log line for a page whose window gave it less than the granted size. Logged once per size. */
export function clampedLine(
  targetId: string,
  { desired, before, applied }: { desired?: SurfaceSize; before?: SurfaceSize; applied: SurfaceSize },
) {
  if (!desired || (applied.width >= desired.width && applied.height >= desired.height)) return undefined
  if (before && text(before) === text(applied)) return undefined
  return `guest surface clamped targetId=${targetId} requested=${text(desired)} effective=${text(applied)}`
}
