// Where a transcript's view belongs, as pure functions. All lengths are layout pixels in the viewport's scroll coordinates.

export type ScrollMode =
  /** The view follows the end. */
  | { kind: 'follow' }
  /** It rests on the message that was just sent. `lift`: pixels taken off the row's resting place, to keep a held row still. */
  | { kind: 'anchor'; key: string; contentAtAnchor: number; lift?: number }
  /** The reader holds it. */
  | { kind: 'keep' }

export type Geometry = {
  /** Missing once the anchored row is gone. */
  anchorTop?: number
  /** Where the real rows end, above the blank space. */
  contentBottom: number
  /** Blank space above the first row. */
  head: number
  scrollTop: number
  spacer: number
  topInset: number
  viewportHeight: number
}

export type ScrollSettings = {
  /** How much of what precedes a sent message stays in sight above it. */
  anchorRoom: number
  /** More can still arrive at the end. */
  autoScroll: boolean
}

/** What one frame writes. Without `scrollTop` the position is left alone, without `head` the space above. */
type ScrollWrite = { mode: ScrollMode; scrollTop?: number; spacer: number; head?: number }
export type ScrollableEdges = { start: boolean; end: boolean }

/** How far from the end still reads as the end: the steps of a zoomed display, and a little more. */
const AT_END_PX = 4

export const endOf = ({ contentBottom, viewportHeight }: Geometry): number => Math.max(0, contentBottom - viewportHeight)
export const isAtEnd = (geometry: Geometry): boolean => geometry.scrollTop >= endOf(geometry) - AT_END_PX

/** The part of the blank space that the view still reaches. */
export const keptSpacer = (geometry: Geometry, scrollTop = geometry.scrollTop): number =>
  Math.min(geometry.spacer, Math.max(0, scrollTop + geometry.viewportHeight - geometry.contentBottom))

/** The first row of all has nothing above it that could stay in sight, only the column's padding. */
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
 * Turns a write into one that leaves a held row where it stands on screen, which takes the scroll position `top`. Where there is
 * nothing left to scroll back to, blank space above the first row takes over, and for what a whole pixel (`step`) cannot say.
 */
export function pinned(write: ScrollWrite, before: Geometry, settings: ScrollSettings, top: number, step = 1): ScrollWrite {
  const { mode } = write
  const held = placeAt(before.head - top, step)
  const geometry = withHead(before, held.head)
  const end = geometry.contentBottom - geometry.viewportHeight
  if (mode.kind === 'follow') {
    // What comes at the end is followed. Short of that, what is read stays.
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

/** The least space above the first row, and the scroll position, with which the rows begin at `offset` from the view's top. */
function placeAt(offset: number, step: number): { head: number; scrollTop: number } {
  const scrollTop = Math.max(0, Math.ceil(-offset / step - 0.01) * step)
  return { head: Math.max(0, offset + scrollTop), scrollTop }
}

const withHead = (geometry: Geometry, head: number): Geometry => {
  const more = head - geometry.head
  const { anchorTop, contentBottom } = geometry
  return { ...geometry, head, contentBottom: contentBottom + more, ...(anchorTop !== undefined && { anchorTop: anchorTop + more }) }
}

/** The edges behind which there is more. An end that is being followed has nothing behind it. */
export function scrollableOf(mode: ScrollMode, geometry: Geometry, { autoScroll }: ScrollSettings): ScrollableEdges {
  return { start: geometry.scrollTop > 1, end: !(mode.kind === 'follow' && autoScroll) && !isAtEnd(geometry) }
}
