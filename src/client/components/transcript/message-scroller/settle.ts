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

/** What one frame writes. Without `scrollTop` the position is left alone. */
export type ScrollWrite = { mode: ScrollMode; scrollTop?: number; spacer: number }
export type ScrollableEdges = { start: boolean; end: boolean }

/** How far from the end still reads as the end: the steps of a zoomed display, and a little more. */
const AT_END_PX = 4

export const endOf = ({ contentBottom, viewportHeight }: Geometry): number => Math.max(0, contentBottom - viewportHeight)
export const isAtEnd = (geometry: Geometry): boolean => geometry.scrollTop >= endOf(geometry) - AT_END_PX

/** The part of the blank space that the view still reaches. */
export const keptSpacer = (geometry: Geometry, scrollTop = geometry.scrollTop): number =>
  Math.min(geometry.spacer, Math.max(0, scrollTop + geometry.viewportHeight - geometry.contentBottom))

/** The first row of all has nothing above it that could stay in sight, only the column's padding. */
const anchorRest = (anchorTop: number, { topInset }: Geometry, { anchorRoom }: ScrollSettings): number =>
  anchorTop <= topInset ? 0 : anchorTop - anchorRoom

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

/** Turns a write into one that leaves a held row where it stands on screen, which takes the scroll position `top`. */
export function pinned(write: ScrollWrite, geometry: Geometry, settings: ScrollSettings, top: number): ScrollWrite {
  const { mode, spacer } = write
  const within = (end: number) => Math.max(0, Math.min(top, end - geometry.viewportHeight))
  if (mode.kind === 'follow') return settings.autoScroll ? write : { mode, spacer, scrollTop: within(geometry.contentBottom) }
  if (mode.kind === 'keep') {
    const scrollTop = within(geometry.contentBottom + geometry.spacer)
    return { mode, scrollTop, spacer: keptSpacer(geometry, scrollTop) }
  }
  if (geometry.anchorTop === undefined) return write
  const lift = anchorRest(geometry.anchorTop, geometry, settings) - Math.max(0, top)
  return settle({ ...mode, lift }, geometry, settings)
}

/** The edges behind which there is more. An end that is being followed has nothing behind it. */
export function scrollableOf(mode: ScrollMode, geometry: Geometry, { autoScroll }: ScrollSettings): ScrollableEdges {
  return { start: geometry.scrollTop > 1, end: !(mode.kind === 'follow' && autoScroll) && !isAtEnd(geometry) }
}
