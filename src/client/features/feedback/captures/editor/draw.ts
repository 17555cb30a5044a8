import { pngOf } from '../../../../common/problem-reports/png-of.ts'
import type { Edit, Mark, Point, Rect } from './edit.ts'

const MARK_COLOR = '#ef4444'
const TARGET_COLOR = '#3b82f6'
/** The side of a blurred square, as a share of the picture's width. */
const BLUR_BLOCK = 1 / 120
const ARROW_ANGLE = 0.45

type Picture = { ctx: CanvasRenderingContext2D; image: HTMLImageElement; marks: readonly Mark[]; origin?: Point }

/** Draws the picture with its marks. `origin` is the point of the picture that goes into the canvas's top left corner. */
export function drawPicture({ ctx, image, marks, origin = { x: 0, y: 0 } }: Picture): void {
  const line = Math.max(3, image.naturalWidth / 400)
  ctx.save()
  ctx.translate(-origin.x, -origin.y)
  ctx.drawImage(image, 0, 0)
  // Blur first, so that no other mark gets blurred.
  for (const mark of marks) if (mark.kind === 'blur') pixelate(ctx, image, mark.rect)
  Object.assign(ctx, { fillStyle: MARK_COLOR, lineCap: 'round', lineJoin: 'round', lineWidth: line, strokeStyle: MARK_COLOR })
  for (const mark of marks) {
    if (mark.kind === 'arrow') drawArrow(ctx, mark, line)
    else if (mark.kind === 'box') ctx.strokeRect(mark.rect.x, mark.rect.y, mark.rect.w, mark.rect.h)
  }
  ctx.restore()
}

/** Replaces each block of the picture with a square of one colour. */
function pixelate(ctx: CanvasRenderingContext2D, image: HTMLImageElement, { h, w, x, y }: Rect) {
  const block = Math.max(4, image.naturalWidth * BLUR_BLOCK)
  const small = document.createElement('canvas')
  small.width = Math.max(1, Math.round(w / block))
  small.height = Math.max(1, Math.round(h / block))
  const smallCtx = small.getContext('2d')
  if (!smallCtx) return
  smallCtx.drawImage(image, x, y, w, h, 0, 0, small.width, small.height)
  ctx.imageSmoothingEnabled = false
  ctx.drawImage(small, x, y, w, h)
  ctx.imageSmoothingEnabled = true
}

function drawArrow(ctx: CanvasRenderingContext2D, { from, to }: Extract<Mark, { kind: 'arrow' }>, line: number) {
  const head = 5 * line
  const angle = Math.atan2(to.y - from.y, to.x - from.x)
  const back = (length: number, turn = 0): [number, number] => [
    to.x - length * Math.cos(angle + turn),
    to.y - length * Math.sin(angle + turn),
  ]
  ctx.beginPath()
  ctx.moveTo(from.x, from.y)
  ctx.lineTo(...back(0.8 * head))
  ctx.stroke()
  ctx.beginPath()
  ctx.moveTo(to.x, to.y)
  ctx.lineTo(...back(head, ARROW_ANGLE))
  ctx.lineTo(...back(head, -ARROW_ANGLE))
  ctx.closePath()
  ctx.fill()
}

/** Draws the frame of the crop, and of the element that a click would crop to. */
export function drawFrames(ctx: CanvasRenderingContext2D, { crop, target }: { crop?: Rect; target?: Rect }): void {
  const { height, width } = ctx.canvas
  const line = Math.max(2, width / 600)
  ctx.save()
  ctx.lineWidth = line
  if (crop) {
    ctx.fillStyle = 'rgb(0 0 0 / 50%)'
    ctx.beginPath()
    ctx.rect(0, 0, width, height)
    ctx.rect(crop.x, crop.y, crop.w, crop.h)
    ctx.fill('evenodd')
    ctx.strokeStyle = 'white'
    ctx.strokeRect(crop.x, crop.y, crop.w, crop.h)
  }
  if (target) {
    ctx.strokeStyle = TARGET_COLOR
    ctx.setLineDash([3 * line, 2 * line])
    ctx.strokeRect(target.x, target.y, target.w, target.h)
  }
  ctx.restore()
}

export async function exportPicture(image: HTMLImageElement, { crop, marks }: Edit): Promise<Blob> {
  const area = crop ?? { x: 0, y: 0, w: image.naturalWidth, h: image.naturalHeight }
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(area.w))
  canvas.height = Math.max(1, Math.round(area.h))
  const ctx = canvas.getContext('2d')
  if (!ctx) throw new Error("The picture couldn't be made")
  drawPicture({ ctx, image, marks, origin: area })
  return pngOf(canvas)
}
