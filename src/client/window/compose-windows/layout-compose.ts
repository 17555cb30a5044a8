import { CONVERSATION_NARROWEST_PX } from '../../common/tabs/pane-widths.ts'

/** The distance from the window's edge. It looks the same at any zoom. */
const EDGE_PX = 20
const GAP_PX = 12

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

type Space = {
  /** The width of the chat below, with its tabs. */
  chatWidth?: number
  windowWidth: number
  zoom?: number
}

/**
 * Places the minimised entries beside the open ones. If there is a chat below, only the newest window may take the room that its reply box
 * needs.
 */
export function arrangeCompose<Entry extends { isBar: boolean; width: number }>(
  entries: readonly Entry[],
  { chatWidth = Infinity, windowWidth, zoom = 1 }: Space,
): Placed<Entry>[] {
  const open = entries.filter(({ isBar }) => !isBar)
  const room = chatWidth - CONVERSATION_NARROWEST_PX
  const windows = layoutCompose(open, windowWidth, zoom).filter(({ right, width }, index) => index === 0 || right + width <= room)
  const last = windows.at(-1)
  const taken = last ? last.right + last.width + GAP_PX - EDGE_PX / zoom : 0
  const minimised = entries.filter(({ isBar }) => isBar)
  const bars = layoutCompose(minimised, windowWidth, zoom, taken)
  // Where a wide window leaves no room beside it, the newest bar stays within reach, partly below it.
  const newest = minimised.at(-1)
  if (newest && bars[0]?.width !== newest.width) return [{ ...newest, right: windowWidth - newest.width }, ...windows]
  return [...bars, ...windows]
}
