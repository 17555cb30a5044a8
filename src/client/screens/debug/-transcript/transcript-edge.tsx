import { useLayoutEffect, useRef, useState } from 'react'
import { cn } from '../../../kit/tools/cn.ts'

/** The position at which a transcript ends, in pixels. */
type Edge = {
  contentHeight: number
  /** How much the transcript has grown since the previous frame. Undefined if that wasn't measured. */
  delta?: number
  /** The distance from the end of the transcript to the bottom of the frame element. */
  gap: number
  /** The distance from the top of the frame element. */
  offset: number
}

/** Measures the scrolling transcript inside an element at each frame of the playback. */
export function useTranscriptEdge(frame: HTMLElement | null, index: number): Edge | undefined {
  const heights = useRef(new Map<number, number>())
  const [edge, setEdge] = useState<Edge>()
  useLayoutEffect(() => {
    const viewport = frame?.querySelector('[data-slot="message-scroller-viewport"]')
    const content = frame?.querySelector('[data-slot="message-scroller-content"]')
    if (!frame || !viewport || !content) return undefined
    const measure = () => {
      const { contentHeight, ...place } = measured(frame, content)
      heights.current.set(index, contentHeight)
      const before = heights.current.get(index - 1)
      const next = { ...place, contentHeight, ...(before !== undefined && { delta: contentHeight - before }) }
      setEdge((known) => (isSameEdge(known, next) ? known : next))
    }
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(content)
    sizes.observe(frame)
    viewport.addEventListener('scroll', measure, { passive: true })
    return () => {
      sizes.disconnect()
      viewport.removeEventListener('scroll', measure)
    }
  }, [frame, index])
  return edge
}

function measured(frame: HTMLElement, content: Element): Omit<Edge, 'delta'> {
  const around = frame.getBoundingClientRect()
  const { top } = content.getBoundingClientRect()
  const padding = Number.parseFloat(getComputedStyle(content).paddingTop)
  const last = [...content.children].findLast((child) => !child.hasAttribute('data-message-scroller-spacer'))
  const end = last ? last.getBoundingClientRect().bottom : top + padding
  return { contentHeight: Math.round(end - top - padding), gap: around.bottom - end, offset: end - around.top }
}

const isSameEdge = (known: Edge | undefined, next: Edge) =>
  known !== undefined &&
  known.contentHeight === next.contentHeight &&
  known.delta === next.delta &&
  known.gap === next.gap &&
  known.offset === next.offset

/** The space that the label needs below the line. */
const LABEL_ROOM = 20
const LEAST_GAP = 0.5

/**
 * Draws a line at the end of a transcript. The line is red if the transcript has become shorter, because that moves the whole column down.
 */
export function TranscriptEdgeOverlay({ edge: { contentHeight, delta, gap, offset } }: { edge: Edge }) {
  const shrinks = delta !== undefined && delta < 0
  const change = delta === undefined ? '' : ` ${delta < 0 ? '' : '+'}${delta}`
  const below = gap > LEAST_GAP ? ` · ${Math.round(gap)} below` : ''
  return (
    <div aria-hidden className="pointer-events-none absolute inset-0 z-20 overflow-hidden" data-slot="transcript-edge">
      <div
        className={cn('absolute inset-x-0 border-t border-dashed', shrinks ? 'border-destructive' : 'border-brand')}
        style={{ top: offset }}
      >
        <span
          className={cn(
            'absolute right-0 px-1.5 py-px font-mono text-xs whitespace-pre',
            gap < LABEL_ROOM ? 'bottom-0' : 'top-0',
            shrinks ? 'bg-destructive text-white' : 'text-brand-ink',
          )}
        >
          {`${contentHeight}px${change}${below}`}
        </span>
      </div>
    </div>
  )
}
