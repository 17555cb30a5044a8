/** The distance from the window's edge. It looks the same at any zoom. */
export const EDGE_PX = 20
export const GAP_PX = 12

type Placed<Entry> = Entry & {
  /** The distance from the window's right edge. */
  right: number
}

/**
 * Places the small windows that fit along the bottom, newest first. The oldest are left out. Only the newest may be narrower than it wants
 * to be.
 */
export function layoutCompose<Entry extends { width: number }>(
  entries: readonly Entry[],
  windowWidth: number,
  zoom = 1,
  reserved = 0,
): Placed<Entry>[] {
  const placed: Placed<Entry>[] = []
  let right = EDGE_PX / zoom + reserved
  for (const entry of entries.toReversed()) {
    const room = windowWidth - right - GAP_PX
    if (entry.width > room) {
      if (!placed.length && room > 0) placed.push({ ...entry, right, width: room })
      break
    }
    placed.push({ ...entry, right })
    right += entry.width + GAP_PX
  }
  return placed
}
