/** From the window's edge, as the person sees it at any zoom. */
export const EDGE_PX = 20
export const GAP_PX = 12

type Placed<Entry> = Entry & {
  /** From the window's right edge. */
  right: number
}

/**
 * The small windows that have room along the foot, the newest first. Older ones are left out from the left; only the newest is ever
 * narrower than it wants to be.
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
