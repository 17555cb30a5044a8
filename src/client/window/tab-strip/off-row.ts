type Point = { x: number; y: number }
type Row = { top: number; bottom: number }

const LEFT_PX = 16
/** How far beyond the window's right edge a tab counts as off its row, at any height. */
const SIDE_PX = 16
/** At this distance from the row, a tab always counts as off it. */
export const SWEEP_PX = 48
/** At this distance, it counts as off if it is moving away from the row. */
export const PULL_PX = 12
/** What counts as moving away: the vertical distance per pixel of horizontal distance. */
const PULL_SLOPE = 1

/**
 * Whether a dragged tab has left its row. A drag along the row may drift off it slightly, while an intended one moves away from it. `path`
 * is the pointer's path in window pixels. Once off, a tab is back only when the pointer is on the row again.
 */
export function isOffRow({
  path,
  strip,
  wasOff,
  windowWidth,
}: {
  path: readonly Point[]
  strip: Row
  wasOff: boolean
  windowWidth: number
}) {
  const [first, now] = [path[0], path.at(-1)]
  if (!first || !now) return wasOff
  if (now.x < -LEFT_PX || now.x > windowWidth + SIDE_PX) return true
  const past = Math.max(strip.top - now.y, now.y - strip.bottom)
  if (past <= 0) return false
  if (wasOff || past >= SWEEP_PX) return true
  const away = now.y > strip.bottom ? now.y - first.y : first.y - now.y
  return past >= PULL_PX && away > 0 && away >= PULL_SLOPE * Math.abs(now.x - first.x)
}
