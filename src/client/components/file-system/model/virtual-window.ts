import { useEffect, useState, type RefObject } from 'react'
import { flushSync } from 'react-dom'

type Axis = { horizontal?: boolean; itemStride: number; leadingPx?: number }
/** The items to draw: from `start` up to, and without, `end`. */
export type VirtualWindow = { start: number; end: number }

const OVERSCAN = 8

/** The items near what is on screen, where each stands at a fixed stride: no item is measured. */
export function useVirtualWindow({
  count,
  horizontal = false,
  itemStride,
  leadingPx = 0,
  overscan = OVERSCAN,
  viewportRef,
}: Axis & { count: number; overscan?: number; viewportRef: RefObject<HTMLElement | null> }): VirtualWindow {
  const [drawn, setDrawn] = useState<VirtualWindow>({ start: 0, end: 2 * overscan })
  useEffect(() => {
    const viewport = viewportRef.current
    if (!viewport || itemStride <= 0) return undefined
    const update = () => {
      const offset = (horizontal ? viewport.scrollLeft : viewport.scrollTop) - leadingPx
      // One that was laid out while hidden has no length yet.
      const length = horizontal ? viewport.clientWidth || window.innerWidth : viewport.clientHeight || window.innerHeight
      setDrawn((before) => windowAt({ before, itemStride, length, offset, overscan }))
    }
    update()
    const ended = new AbortController()
    const { signal } = ended
    const resized = new ResizeObserver(update)
    resized.observe(viewport)
    // In the frame that scrolls: what comes into view is drawn with it. The listing tells of its own scrolling amid a drawing, which
    // goes on with what it hears.
    const onScroll = ({ isTrusted }: Event) => (isTrusted ? flushSync(update) : update())
    viewport.addEventListener('scroll', onScroll, { passive: true, signal })
    document.addEventListener('visibilitychange', update, { signal })
    window.addEventListener('focus', update, { signal })
    return () => {
      ended.abort()
      resized.disconnect()
    }
  }, [horizontal, itemStride, leadingPx, overscan, viewportRef])
  return { start: Math.min(drawn.start, count), end: Math.min(drawn.end, count) }
}

/** The window after a scroll: the same one while it reaches beyond what is on screen, so that a small scroll draws nothing anew. */
export function windowAt({
  before,
  itemStride,
  length,
  offset,
  overscan,
}: {
  before: VirtualWindow
  itemStride: number
  length: number
  offset: number
  overscan: number
}): VirtualWindow {
  const first = Math.max(0, Math.floor(offset / itemStride))
  const last = Math.ceil((offset + length) / itemStride)
  if (before.start <= Math.max(0, first - 1) && before.end >= last + 1) return before
  return { start: Math.max(0, first - overscan), end: last + overscan }
}

/** Scrolls as little as brings an item wholly into view. */
export function scrollIndexIntoView({
  horizontal = false,
  index,
  itemSize,
  itemStride,
  leadingPx = 0,
  viewport,
}: Axis & { index: number; itemSize: number; viewport: HTMLElement | null }): void {
  if (!viewport || index < 0) return
  const start = leadingPx + index * itemStride
  const offset = horizontal ? viewport.scrollLeft : viewport.scrollTop
  const length = horizontal ? viewport.clientWidth : viewport.clientHeight
  const to = start < offset ? start : start + itemSize > offset + length ? start + itemSize - length : offset
  if (to !== offset) viewport.scrollTo({ [horizontal ? 'left' : 'top']: to, behavior: 'instant' })
}
