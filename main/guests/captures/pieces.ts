import type { SurfaceSize } from '../../../src/shared/browser/targets.ts'

/** The longest side of a picture in its own pixels. Browsers draw none longer. */
export const MAX_SCREENSHOT_PIXELS = 16_384

/** An area of the page in CSS pixels, and the factor by which it is enlarged. */
export type Clip = { x: number; y: number; width: number; height: number; scale: number }
/** `skip` is how much of the piece, from its upper left corner, earlier pieces already show. */
type Piece = { clip: Clip; skip: { x: number; y: number } }
/** Four bytes per pixel, row by row. */
export type Bitmap = SurfaceSize & { data: Uint8Array }

/**
 * Divides a clip into rows of pieces, for when no more than `viewport` can be drawn at once. All pieces have the same size, because
 * pictures of different sizes may show the same pixel in different colors.
 */
export function viewportPiecesOf(clip: Clip, viewport: { clientWidth: number; clientHeight: number }): Piece[][] {
  const { scale } = clip
  const width = Math.min(clip.width, Math.max(1, Math.floor(viewport.clientWidth / scale)))
  const height = Math.min(clip.height, Math.max(1, Math.floor(viewport.clientHeight / scale)))
  const columns = stepsOf(clip.width, width)
  return stepsOf(clip.height, height).map((top) =>
    columns.map((left) => ({
      clip: { x: clip.x + left.at, y: clip.y + top.at, width, height, scale },
      skip: { x: left.skip, y: top.skip },
    })),
  )
}

/** The last step starts early enough to end exactly at the edge. */
function stepsOf(length: number, size: number): { at: number; skip: number }[] {
  const steps = []
  for (let step = 0; step < length; step += size) {
    const at = Math.min(step, length - size)
    steps.push({ at, skip: step - at })
  }
  return steps
}

type Place = { left: number; top: number; skip: { x: number; y: number } }

/** Copies a piece into the picture, leaving out what is outside. Returns the piece's size without the skipped part. */
export function drawPiece(image: Bitmap, piece: Bitmap, { left, skip, top }: Place): SurfaceSize {
  const placed = { width: Math.max(0, piece.width - skip.x), height: Math.max(0, piece.height - skip.y) }
  const columns = Math.min(placed.width, image.width - left)
  const rows = Math.min(placed.height, image.height - top)
  if (columns <= 0) return placed
  for (let row = 0; row < rows; row++) {
    const from = ((skip.y + row) * piece.width + skip.x) * 4
    image.data.set(piece.data.subarray(from, from + columns * 4), ((top + row) * image.width + left) * 4)
  }
  return placed
}
