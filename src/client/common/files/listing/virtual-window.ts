import { useEffect, useState, type RefObject } from 'react'
import { flushSync } from 'react-dom'

type Axis = { horizontal?: boolean; itemStride: number; leadingPx?: number }
/** The range of items to render. `end` is exclusive. */
export type VirtualWindow = { start: number; end: number }

const OVERSCAN = 8

/** The items near the visible part. All items have the same size, so none has to be measured. */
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
      // An element that was laid out while hidden has no size yet.
      const length = horizontal ? viewport.clientWidth || window.innerWidth : viewport.clientHeight || window.innerHeight
      setDrawn((before) => virtualRangeAt({ before, itemStride, length, offset, overscan }))
    }
    update()
    const ended = new AbortController()
    const { signal } = ended
    const resized = new ResizeObserver(update)
    resized.observe(viewport)
    // Real scroll events render synchronously, so that new rows appear in the same frame. The listing also dispatches its own scroll events
    // during a render, which must not be interrupted.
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

/**
 * The range of items after scrolling. Returns the same object while it still covers the visible part, so that a small scroll doesn't render
 * anything.
 */
export function virtualRangeAt({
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

/** Scrolls as little as needed to show an item completely. */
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
