/*
 * Draws a capture with its edits and turns pointer events into points and presses in the picture's
 * pixels. The parent holds the state: a press goes up through `onPress` and comes back as a prop,
 * and the drag is drawn on top of the edit without changing it. Only `onRelease` reports a
 * finished drag.
 */
import { useLayoutEffect, useRef, type PointerEvent, type Ref } from 'react'
import type { CapturedElement } from '../../../../../shared/captures.ts'
import { drawFrames, drawPicture } from './draw.ts'
import { withDrag, type Edit, type Point, type Press, type Tool } from './edit.ts'

type CaptureCanvasProps = {
  edit: Edit
  image: HTMLImageElement
  press: Press | undefined
  ref: Ref<HTMLDivElement>
  /** The element that a click would crop to. */
  target: CapturedElement | undefined
  tool: Tool
  onPoint: (point: Point | undefined) => void
  /**
   * Gets undefined if the browser cancels the pointer, so that drag ends without a release.
   */
  onPress: (press: Press | undefined) => void
  onRelease: (press: Press) => void
}

/** The picture with its edits, drawn in its own pixels and shown as large as fits. */
export function CaptureCanvas({ edit, image, onPoint, onPress, onRelease, press, ref, target, tool }: CaptureCanvasProps) {
  const canvas = useRef<HTMLCanvasElement>(null)
  // A preview only: `edit` stays as it is until the parent acts on the release.
  const shown = press ? withDrag(edit, tool, press) : edit

  // Without a dependency list, this draws again after every render, and before the browser paints,
  // so a changed size never shows as an empty canvas.
  useLayoutEffect(() => {
    const ctx = canvas.current?.getContext('2d')
    if (!ctx) return
    // Setting the size clears the canvas and takes as long as drawing.
    if (ctx.canvas.width !== image.naturalWidth) ctx.canvas.width = image.naturalWidth
    if (ctx.canvas.height !== image.naturalHeight) ctx.canvas.height = image.naturalHeight
    drawPicture({ ctx, image, marks: shown.marks })
    // The frames come last, or the picture would cover them.
    drawFrames(ctx, { crop: shown.crop, target })
  })

  const move = (event: PointerEvent<HTMLCanvasElement>) => {
    const point = pointOf(event)
    onPoint(point)
    // The start stays fixed while the end follows the pointer.
    if (press) onPress({ from: press.from, to: point })
  }
  return (
    <div
      aria-label="The capture"
      className="relative min-h-0 flex-1 overflow-hidden rounded-md bg-muted outline-none focus-visible:outline-3 focus-visible:-outline-offset-3 focus-visible:outline-ring/50"
      ref={ref}
      role="img"
      tabIndex={-1}
    >
      <canvas
        className="absolute inset-0 m-auto max-h-full max-w-full cursor-crosshair touch-none"
        onPointerCancel={() => onPress(undefined)}
        onPointerDown={(event) => {
          if (event.button !== 0) return
          // Keeps the drag going when the pointer leaves the canvas. `pointOf` then holds the
          // point at the edge.
          event.currentTarget.setPointerCapture(event.pointerId)
          const point = pointOf(event)
          onPress({ from: point, to: point })
        }}
        onPointerLeave={() => onPoint(undefined)}
        onPointerMove={move}
        onPointerUp={(event) => press && onRelease({ from: press.from, to: pointOf(event) })}
        ref={canvas}
      />
    </div>
  )
}

/** The pointer's position in the picture's pixels, kept inside the picture. */
function pointOf({ clientX, clientY, currentTarget: canvas }: PointerEvent<HTMLCanvasElement>): Point {
  // These are the canvas's own pixels, while `drawn` is its size on screen. If 2000 pixels are
  // shown 1000 wide from 50 on, a pointer at 300 gives (300 - 50) * 2000 / 1000 = 500, and one at
  // 20 gives -60, which becomes 0.
  const { height, width } = canvas
  const drawn = canvas.getBoundingClientRect()
  const within = (value: number, most: number) => Math.min(most, Math.max(0, value))
  return {
    x: within(((clientX - drawn.left) * width) / drawn.width, width),
    y: within(((clientY - drawn.top) * height) / drawn.height, height),
  }
}
