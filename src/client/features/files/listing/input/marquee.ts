import type { Box, MarqueeDrag } from '../contracts.ts'
import type { Listing } from '../listing.ts'
import { marqueeSelection, NOTHING_SELECTED } from '../../../../common/files/listing/selection.ts'
import { isContextClick, selectionModeOf } from './gestures.ts'

/** A press that moves less than this is a click. */
const BEGINS_AFTER_PX = 4
/** Within this distance from an edge the rows scroll, faster the closer the pointer is. */
const EDGE_PX = 24
const SCROLL_PX_PER_MS = 1
/** The time that the first frame at an edge counts for. */
const FRAME_MS = 16

type Point = { x: number; y: number }

/** Selects rows by dragging a box over them. */
export function createMarquee(listing: Listing): MarqueeDrag & { stop: () => void } {
  let dragged: AbortController | undefined

  function press(event: Parameters<MarqueeDrag['press']>[0], { content, touched, viewport }: Parameters<MarqueeDrag['press']>[1]): void {
    if (event.button !== 0 || event.pointerType === 'touch' || isContextClick(event)) return
    dragged?.abort()
    dragged = new AbortController()
    const { signal } = dragged
    const mode = selectionModeOf(event)
    const isOnRow = event.target instanceof Element && event.target.closest('[data-file-system-item]') !== null
    const base = mode ? listing.getState().selection : NOTHING_SELECTED
    const from = pointIn(content, event)
    const pressedAt = { x: event.clientX, y: event.clientY }
    let pointer: Point = pressedAt
    let frame: HTMLElement | undefined
    let waiting = 0
    let scrolledAt: number | undefined

    /** Runs once a frame, even while the pointer rests at an edge. */
    const onFrame = () => {
      const now = performance.now()
      // A busy computer draws fewer frames, but the rows scroll as far in the same time.
      const scrolled = scrollAtEdge(viewport, pointer, now - (scrolledAt ?? now - FRAME_MS))
      scrolledAt = scrolled ? now : undefined
      draw()
      waiting = scrolled ? requestAnimationFrame(onFrame) : 0
    }
    const draw = () => {
      if (!frame) return
      const to = pointIn(content, { clientX: pointer.x, clientY: pointer.y })
      const box: Box = {
        left: Math.min(from.x, to.x),
        top: Math.min(from.y, to.y),
        right: Math.max(from.x, to.x),
        bottom: Math.max(from.y, to.y),
      }
      place(frame, box, content)
      listing.selectMeanwhile(marqueeSelection(base, touched(box), mode))
    }
    const options = { capture: true, signal }
    signal.addEventListener('abort', () => {
      cancelAnimationFrame(waiting)
      frame?.remove()
    })
    window.addEventListener(
      'pointermove',
      ({ clientX, clientY }) => {
        pointer = { x: clientX, y: clientY }
        if (!frame && Math.hypot(pointer.x - pressedAt.x, pointer.y - pressedAt.y) < BEGINS_AFTER_PX) return
        frame ??= content.appendChild(createFrame())
        waiting ||= requestAnimationFrame(onFrame)
      },
      options,
    )
    window.addEventListener(
      'pointerup',
      ({ clientX, clientY }) => {
        if (frame) {
          // The last frame may be long ago. What counts is where the person has let go, without scrolling further.
          pointer = { x: clientX, y: clientY }
          draw()
          listing.tellSelection()
          swallowClick()
        } else if (!isOnRow && !mode) listing.selectAlone(null)
        dragged?.abort()
      },
      options,
    )
    window.addEventListener(
      'pointercancel',
      () => {
        if (frame) listing.tellSelection()
        dragged?.abort()
      },
      options,
    )
    // Otherwise the browser would start dragging the row under the pointer.
    window.addEventListener(
      'dragstart',
      (drag) => {
        drag.preventDefault()
        drag.stopPropagation()
      },
      options,
    )
  }
  return { press, stop: () => dragged?.abort() }
}

/** A point in an element's own pixels, whatever the window's zoom. */
function pointIn(element: HTMLElement, { clientX, clientY }: { clientX: number; clientY: number }): Point {
  const { left, top, width } = element.getBoundingClientRect()
  const zoom = width / element.offsetWidth || 1
  return { x: (clientX - left) / zoom, y: (clientY - top) / zoom }
}

function scrollAtEdge(viewport: HTMLElement, { y }: Point, elapsedMs: number): boolean {
  const { bottom, top } = viewport.getBoundingClientRect()
  const beyond = Math.min(0, y - top - EDGE_PX) + Math.max(0, y - bottom + EDGE_PX)
  const before = viewport.scrollTop
  const distance = SCROLL_PX_PER_MS * elapsedMs * Math.min(1.5, Math.abs(beyond) / EDGE_PX)
  // Less than a pixel wouldn't scroll at all.
  if (beyond) viewport.scrollTop += Math.sign(beyond) * Math.max(1, distance)
  return viewport.scrollTop !== before
}

function createFrame(): HTMLElement {
  const frame = document.createElement('div')
  frame.className = 'pointer-events-none absolute z-10 rounded-xs border border-brand bg-brand/10'
  frame.dataset.fileSystemMarquee = ''
  return frame
}

/** Keeps the box inside the content, so that it never makes the content longer. */
function place(frame: HTMLElement, { bottom, left, right, top }: Box, { clientHeight, clientWidth }: HTMLElement): void {
  const within = (value: number, most: number) => Math.max(0, Math.min(value, most))
  const [x, y] = [within(left, clientWidth), within(top, clientHeight)]
  Object.assign(frame.style, {
    left: `${x}px`,
    top: `${y}px`,
    width: `${within(right, clientWidth) - x}px`,
    height: `${within(bottom, clientHeight) - y}px`,
  })
}

/** The browser fires a click on whatever is under the pointer when the drag ends. */
function swallowClick(): void {
  const passed = new AbortController()
  window.addEventListener('click', (click) => click.stopPropagation(), { capture: true, signal: passed.signal })
  setTimeout(() => passed.abort())
}
