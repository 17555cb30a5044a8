import { useEffect, useRef } from 'react'
import type { PanzoomView } from '../../kit/panzoom/panzoom-view.ts'
import type { FollowView } from '../../kit/panzoom/use-image-panzoom.ts'
import { cn } from '../../kit/tools/cn.ts'
import { blobOf } from '../files/blob-of.ts'
import type { PictureAnswer, PicturePart, PictureRequest } from './large-picture-worker.ts'

/** Above this size the browser decodes a picture again for each part of it that comes into view, which blocks the window. */
export const LARGE_PIXELS = 20_000_000
/** The size of the copy that moves in place of a large picture. Fitted to the pane, it is sharp on most screens. */
const MOVED_PIXELS = 9_000_000
/** Each pixel takes four bytes of memory while a picture is zoomed in. A picture larger than this gets no sharper than its copy. */
const CLOSE_PIXELS = 300_000_000
const REST_MS = 120

type LargePictureProps = {
  className?: string
  /** Calls the given function with each new position and scale of the picture. */
  follow: FollowView
  height: number
  name: string
  /** Called once, when the first copy is ready or has failed. */
  onSettled: (isDrawn: boolean) => void
  pane: HTMLElement | null
  ref: (picture: HTMLElement | null) => void
  url: string
  width: number
}

/**
 * Shows a very large picture. A smaller copy moves with the pointer; when it comes to rest, the picture's own pixels are drawn over the
 * pane.
 */
export function LargePicture({ className, follow, height, name, onSettled, pane, ref, url, width }: LargePictureProps) {
  const moved = useRef<HTMLCanvasElement>(null)
  const close = useRef<HTMLCanvasElement>(null)
  const settled = useRef(onSettled)
  const share = Math.sqrt(Math.min(1, MOVED_PIXELS / (width * height)))
  const copy = { width: Math.round(width * share), height: Math.round(height * share) }
  const copyWidth = copy.width
  const copyHeight = copy.height

  useEffect(() => {
    const [copyCanvas, closeCanvas] = [moved.current, close.current]
    if (!pane || !copyCanvas || !closeCanvas) return undefined
    const worker = new Worker(new URL('./large-picture-worker.ts', import.meta.url), { type: 'module' })
    const gone = new AbortController()
    const ask = (request: PictureRequest) => worker.postMessage(request)
    let turn = 0
    let view: PanzoomView | undefined
    let drawn: PanzoomView | undefined
    let rest: ReturnType<typeof setTimeout> | undefined

    worker.onmessage = ({ data }: MessageEvent<PictureAnswer>) => {
      if ('copy' in data) {
        put(copyCanvas, data.copy)
        settled.current(true)
      } else if ('failed' in data) settled.current(false)
      else if (data.turn === turn) {
        put(closeCanvas, data.part)
        drawn = view
        closeCanvas.style.transform = ''
        closeCanvas.hidden = false
      } else data.part.close()
    }
    worker.onerror = () => settled.current(false)
    const read = async () => {
      const answer = await fetch(url, { signal: gone.signal })
      ask({ file: await blobOf(answer), copy: { height: copyHeight, width: copyWidth } })
    }
    read().catch(() => !gone.signal.aborted && settled.current(false))

    const unfollow = follow((next) => {
      // The sharp overlay moves along while the picture is dragged, and is hidden while its scale changes.
      if (drawn && next.scale === drawn.scale) closeCanvas.style.transform = `translate(${next.x - drawn.x}px, ${next.y - drawn.y}px)`
      else closeCanvas.hidden = true
      view = next
      turn++
      clearTimeout(rest)
      rest = setTimeout(() => {
        const fitted = Number.parseFloat(getComputedStyle(copyCanvas).width)
        const part = partInPane({ fitted, height, pane, view: next, width })
        const isSharp = part.to.width / part.from.width <= copyWidth / width
        if (!isSharp && width * height <= CLOSE_PIXELS) ask({ part, turn })
      }, REST_MS)
    })
    return () => {
      gone.abort()
      unfollow()
      clearTimeout(rest)
      worker.terminate()
    }
  }, [copyHeight, copyWidth, follow, height, pane, url, width])

  return (
    <>
      <canvas
        aria-label={name}
        className={cn('will-change-transform', className)}
        data-natural-width={width}
        data-picture
        height={copy.height}
        ref={(canvas) => {
          moved.current = canvas
          ref(canvas)
        }}
        role="img"
        width={copy.width}
      />
      <canvas className="pointer-events-none absolute inset-0 size-full" hidden ref={close} />
    </>
  )
}

function put(canvas: HTMLCanvasElement, bitmap: ImageBitmap) {
  canvas.width = bitmap.width
  canvas.height = bitmap.height
  canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(bitmap)
}

type PartAsked = { fitted: number; height: number; pane: HTMLElement; view: PanzoomView; width: number }

/** The part of the picture that is visible in the pane, in device pixels. */
function partInPane({ fitted, height, pane, view, width }: PartAsked): PicturePart {
  const box = pane.getBoundingClientRect()
  const canvas = { width: Math.round(box.width * devicePixelRatio), height: Math.round(box.height * devicePixelRatio) }
  const perLength = pane.currentCSSZoom * devicePixelRatio
  // Device pixels per pixel of the picture.
  const ratio = (fitted * view.scale * perLength) / width
  const left = canvas.width / 2 + view.x * perLength - (width * ratio) / 2
  const top = canvas.height / 2 + view.y * perLength - (height * ratio) / 2
  const x = Math.max(0, -left / ratio)
  const y = Math.max(0, -top / ratio)
  const from = {
    x,
    y,
    width: Math.min(width, (canvas.width - left) / ratio) - x,
    height: Math.min(height, (canvas.height - top) / ratio) - y,
  }
  return { canvas, from, to: { x: left + x * ratio, y: top + y * ratio, width: from.width * ratio, height: from.height * ratio } }
}
