// Computes where a transcript's view belongs, with pure functions. All lengths are layout pixels in the viewport's scroll coordinates.

export type ScrollMode =
  /** The view follows the end. */
  | { kind: 'follow' }
  /** The view rests on the message that was just sent. `lift` moves that resting place up by some pixels, to keep a held row still. */
  | { kind: 'anchor'; key: string; contentAtAnchor: number; lift?: number }
  /** The reader has scrolled away, and the view stays where it is. */
  | { kind: 'keep' }

export type Geometry = {
  /** Missing once the anchored row has been removed. */
  anchorTop?: number
  /** Where the last row ends, above the blank space. */
  contentBottom: number
  /** The height of the blank space above the first row. */
  head: number
  scrollTop: number
  spacer: number
  topInset: number
  viewportHeight: number
}

export type ScrollSettings = {
  /** How many pixels of the previous content stay visible above a sent message. */
  anchorRoom: number
  /** Whether more can still arrive at the end. */
  autoScroll: boolean
}

/** What to write in one frame. Without `scrollTop` the position stays as it is, and without `head` the space above does. */
type ScrollWrite = { mode: ScrollMode; scrollTop?: number; spacer: number; head?: number }
export type ScrollableEdges = { start: boolean; end: boolean }

/** How close to the end still counts as the end. Allows for rounding on a zoomed display, and a little more. */
const AT_END_PX = 4

export const endOf = ({ contentBottom, viewportHeight }: Geometry): number => Math.max(0, contentBottom - viewportHeight)
export const isAtEnd = (geometry: Geometry): boolean => geometry.scrollTop >= endOf(geometry) - AT_END_PX

/** The part of the blank space that the view still includes. */
export const keptSpacer = (geometry: Geometry, scrollTop = geometry.scrollTop): number =>
  Math.min(geometry.spacer, Math.max(0, scrollTop + geometry.viewportHeight - geometry.contentBottom))

/** Above the very first row there is only the column's padding, so it rests at the top. */
const anchorRest = (anchorTop: number, { head, topInset }: Geometry, { anchorRoom }: ScrollSettings): number =>
  anchorTop <= head + topInset ? 0 : anchorTop - anchorRoom

export function settle(mode: ScrollMode, geometry: Geometry, settings: ScrollSettings): ScrollWrite {
  if (mode.kind === 'keep') return { mode, spacer: keptSpacer(geometry) }
  if (mode.kind === 'follow') return { mode, spacer: 0, ...(settings.autoScroll ? { scrollTop: endOf(geometry) } : {}) }
  const { anchorTop, contentBottom, viewportHeight } = geometry
  if (anchorTop === undefined) return { mode: { kind: 'keep' }, spacer: keptSpacer(geometry) }
  const scrollTop = Math.max(0, anchorRest(anchorTop, geometry, settings) - (mode.lift ?? 0))
  const room = Math.max(0, scrollTop + viewportHeight - contentBottom)
  const isFilled = room === 0 && contentBottom > mode.contentAtAnchor
  if (settings.autoScroll && isFilled) return { mode: { kind: 'follow' }, scrollTop: endOf(geometry), spacer: 0 }
  return { mode, scrollTop, spacer: room }
}

/**
 * Changes a write so that a held row keeps its place on screen, which needs the scroll position `top`. Blank space above the first row
 * makes up for what scrolling can't do: positions above the start, and fractions of a device pixel (`step`).
 */
export function pinned(write: ScrollWrite, before: Geometry, settings: ScrollSettings, top: number, step = 1): ScrollWrite {
  const { mode } = write
  const held = placeAt(before.head - top, step)
  const geometry = withHead(before, held.head)
  const end = geometry.contentBottom - geometry.viewportHeight
  if (mode.kind === 'follow') {
    // Follow what arrives at the end. If that doesn't fill the view, keep the text in place.
    if (settings.autoScroll && end >= held.scrollTop + 1) return { ...write, scrollTop: Math.max(0, end), head: held.head }
    const isFull = held.scrollTop === 0 || end >= held.scrollTop - 1
    return { ...write, head: held.head, scrollTop: isFull ? held.scrollTop : Math.max(0, end) }
  }
  if (mode.kind === 'keep') {
    const reaches = held.scrollTop + geometry.viewportHeight - geometry.contentBottom
    return { mode, ...held, spacer: reaches < 0.5 ? 0 : reaches }
  }
  if (geometry.anchorTop === undefined) return write
  const lift = anchorRest(geometry.anchorTop, geometry, settings) - held.scrollTop
  return { head: held.head, ...settle({ ...mode, lift }, geometry, settings) }
}

/** The smallest space above the first row, and the scroll position, that put the first row at `offset` from the view's top. */
function placeAt(offset: number, step: number): { head: number; scrollTop: number } {
  const scrollTop = Math.max(0, Math.ceil(-offset / step - 0.01) * step)
  return { head: Math.max(0, offset + scrollTop), scrollTop }
}

const withHead = (geometry: Geometry, head: number): Geometry => {
  const more = head - geometry.head
  const { anchorTop, contentBottom } = geometry
  return { ...geometry, head, contentBottom: contentBottom + more, ...(anchorTop !== undefined && { anchorTop: anchorTop + more }) }
}

/** At which edges there is more to scroll to. While the view follows the end, there is nothing more there. */
export function scrollableOf(mode: ScrollMode, geometry: Geometry, { autoScroll }: ScrollSettings): ScrollableEdges {
  return { start: geometry.scrollTop > 1, end: !(mode.kind === 'follow' && autoScroll) && !isAtEnd(geometry) }
}
