/*
 * Checks how a large area is cut into pieces of viewport size and copied back into one bitmap, and
 * how picture requests are retried, timed out and queued per page. The bitmap tests compare plain
 * numbers. The capture tests pass in fake capture functions and a fake window but run on real
 * timers, so their deadlines matter relative to the 400 ms wait before a forced draw.
 */
import { expect, test } from 'vitest'
import { captureFrame, EmptyFrameError, FrameNotDrawnError } from './capture-frame.ts'
import { drawPiece, viewportPiecesOf } from './pieces.ts'

const viewport = { clientWidth: 800, clientHeight: 600 }

test('an area is captured in equal pieces that end at its edges', () => {
  // Rows would start at 0, 600, 1200, 1800 and 2400. The last would end at 3000, so it moves up to
  // 2500 - 600 = 1900 and skips the 500 pixels that the row before it shows.
  const rows = viewportPiecesOf({ x: 10, y: 0, width: 1000, height: 2500, scale: 1 }, viewport)
  expect(rows.map(([left]) => [left?.clip.y, left?.skip.y])).toEqual([
    [0, 0],
    [600, 0],
    [1200, 0],
    [1800, 0],
    [1900, 500],
  ])
  expect(rows[0]?.map(({ clip, skip }) => [clip.x, skip.x])).toEqual([
    [10, 0],
    [210, 600],
  ])
  expect(new Set(rows.flat().map(({ clip }) => `${clip.width}x${clip.height}`))).toEqual(new Set(['800x600']))

  const small = { x: 0, y: 0, width: 300, height: 200, scale: 2 }
  expect(viewportPiecesOf(small, viewport)).toEqual([[{ clip: small, skip: { x: 0, y: 0 } }]])
  // 800 / 900 rounds down to 0, so the piece size is raised to 1 CSS pixel, which gives three
  // columns.
  expect(viewportPiecesOf({ ...small, width: 3, height: 1, scale: 900 }, viewport)[0]).toHaveLength(3)
})

test('a piece is drawn without the skipped part and without anything outside the picture', () => {
  const image = { width: 3, height: 2, data: new Uint8Array(24) }
  // The pixels are 1 2 above 3 4. All four bytes of a pixel are equal, so comparing the first byte
  // of each is enough.
  const piece = { width: 2, height: 2, data: Uint8Array.from({ length: 16 }, (_, at) => Math.floor(at / 4) + 1) }
  expect(drawPiece(image, piece, { left: 2, top: 0, skip: { x: 0, y: 0 } })).toEqual({ width: 2, height: 2 })
  expect(drawPiece(image, piece, { left: 0, top: 1, skip: { x: 1, y: 1 } })).toEqual({ width: 1, height: 1 })
  expect(drawPiece(image, piece, { left: 9, top: 0, skip: { x: 0, y: 1 } })).toEqual({ width: 2, height: 1 })
  expect(Array.from(image.data).filter((_, at) => at % 4 === 0)).toEqual([0, 0, 1, 4, 0, 3])
})

test('a picture is requested until it arrives or its time is over, and its window is forced to draw', async () => {
  let drawn = 0
  const window = { whileDrawing: <Value>(work: () => Promise<Value>) => (drawn++, work()) }
  const guest = { window }
  const picture = Uint8Array.of(1)
  let tries = 0
  const late = async () => {
    if (++tries < 3) throw new Error('No frame yet')
    return picture
  }
  expect([await captureFrame(late, { deadlineMs: 5000, guest }), drawn]).toEqual([picture, 0])
  await expect(captureFrame(async () => new Uint8Array(), { deadlineMs: 5000, guest })).rejects.toThrow(EmptyFrameError)
  // This capture never settles, so the retry loop can't notice the deadline itself. The window is
  // forced to draw after 400 ms, and the timeout ends the wait about 50 ms later.
  const never = captureFrame(() => new Promise(() => {}), { deadlineMs: 450, guest })
  await expect(never).rejects.toThrow(FrameNotDrawnError)
  expect(drawn).toBe(1)
})

test('only one picture of a page is taken at a time, and a failed one does not block the others', async () => {
  const guest = { window: { whileDrawing: <Value>(work: () => Promise<Value>) => work() } }
  let running = 0
  const most: number[] = []
  const take = async () => {
    most.push(++running)
    // Yielding while `running` is raised would let an overlapping capture start and record a 2.
    await Promise.resolve()
    running--
    return Uint8Array.of(1)
  }
  const empty = captureFrame(async () => new Uint8Array(), { deadlineMs: 5000, guest })
  const taken = [1, 2, 3].map(() => captureFrame(take, { deadlineMs: 5000, guest }))
  await expect(empty).rejects.toThrow(EmptyFrameError)
  expect([(await Promise.all(taken)).length, most]).toEqual([3, [1, 1, 1]])
})
