type Point = { x: number; y: number }
type Row = { top: number; bottom: number }

const LEFT_PX = 16
/** How far past the window's right edge a tab is off its row, whatever its height. */
const SIDE_PX = 16
/** So far from the row a tab is off it, however it got there. */
export const SWEEP_PX = 48
/** So far is enough for one that heads away from the row. */
export const PULL_PX = 12
/** How steep "away" is: pixels away from the row for each one along it. */
const PULL_SLOPE = 1

/**
 * Whether a dragged tab has left its row. A drag along the row tends to wander off it; one that is meant to leave heads away from it.
 * `path` is where the pointer went, in pixels of the window. Once off, a tab is back only with the pointer on the row.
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
