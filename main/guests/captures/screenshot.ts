import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { withoutPointer } from '../agent-pointer/agent-pointer.ts'
import type { CommandOverride } from '../commands/send-command.ts'
import { captureFrame, FrameNotDrawnError } from './capture-frame.ts'
import { drawPiece, MAX_SCREENSHOT_PIXELS, viewportPiecesOf, type Bitmap, type Clip } from './pieces.ts'

const FRAME_DEADLINE_MS = 5000
const JPEG_QUALITY = 80
/** Takes a quarter of a gigabyte while the picture is assembled. */
const MAX_PIXELS = 64 * 1024 * 1024

const SCREENSHOT_NOT_DRAWN =
  'The page may be busy or still loading. `snapshot` reads it without a picture; take the screenshot again once the page answers.'

type ScreenshotParams = { format?: string; quality?: number; clip?: Clip }
type Ask = { guest: Guest; params: ScreenshotParams; send: (method: string, params?: object) => Promise<unknown> }

/** Takes the picture that an agent asks for: the visible part of the page, an area, or the whole page. */
export const captureViewportScreenshot: CommandOverride = async ({ entry, params, send }) => {
  const guest = entry.guestContents
  if (!guest) throw new Error('webContents unavailable')
  entry.capturesRunning += 1
  try {
    const picture = await withoutPointer(entry, () => captureArea({ guest, params, send }, entry.shown))
    return { data: Buffer.from(picture).toString('base64') }
  } catch (error) {
    if (!(error instanceof FrameNotDrawnError)) throw error
    throw new Error(`${error.message}. ${SCREENSHOT_NOT_DRAWN}`, { cause: error })
  } finally {
    entry.capturesRunning -= 1
  }
}

async function captureArea(ask: Ask, isShown: boolean): Promise<Uint8Array> {
  const { guest, params } = ask
  const read = withinTimeout(readViewport(ask), FRAME_DEADLINE_MS, () => new FrameNotDrawnError(FRAME_DEADLINE_MS))
  const { area: inView, innerWidth, ratio } = await read
  const area = cutToLimit({ ...inView, ...params.clip }, ratio)
  const surface = await guest.surface()
  const most = { clientWidth: surface.width / ratio, clientHeight: surface.height / ratio }
  const rows = viewportPiecesOf(area, most)
  const isOne = rows.length === 1 && rows[0]?.length === 1
  if (isOne && isWithin(area, inView)) return take(ask, params.clip)
  const draw = () => (isOne ? take(ask, area, { isBeyondView: true }) : join(ask, { area, ratio, rows }))
  // Freezes what the person sees. Otherwise they would see the page move by, piece by piece.
  const picture = isShown ? await guest.whileStill(draw) : await draw()
  const isEmulated = Math.abs(innerWidth - most.clientWidth) > 1
  if (!isOne && !isEmulated) await bringScrollbarsBack(ask)
  return picture
}

const isWithin = (area: Clip, around: Clip) =>
  area.x >= around.x &&
  area.y >= around.y &&
  area.x + area.width <= around.x + around.width &&
  area.y + area.height <= around.y + around.height

async function readViewport({ send }: Ask) {
  const expression = '[innerWidth, innerHeight, devicePixelRatio, scrollX, scrollY]'
  const { result } = (await send('Runtime.evaluate', { expression, returnByValue: true })) as { result: { value: number[] } }
  const [innerWidth, innerHeight, ratio, x, y] = result.value
  return { innerWidth, ratio, area: { x, y, width: innerWidth, height: innerHeight, scale: 1 } }
}

/** Cuts off what is below or to the right of the largest possible picture. The caller can tell by the picture's size. */
function cutToLimit(area: Clip, ratio: number): Clip {
  const most = Math.ceil(MAX_SCREENSHOT_PIXELS / (area.scale * ratio))
  const cut = { ...area, width: Math.min(area.width, most), height: Math.min(area.height, most) }
  if (cut.width * cut.height * (area.scale * ratio) ** 2 > MAX_PIXELS)
    throw new Error('The picture would be too large. Capture an element (`screenshot <selector>`), or scroll and capture what is in view.')
  return cut
}

/** Takes a single picture with the page's own browser. */
function take(
  { guest, params, send }: Ask,
  clip: Clip | undefined,
  { format = params.format, isBeyondView = false } = {},
): Promise<Uint8Array> {
  const isJpeg = format === 'jpeg'
  const asked = {
    format: isJpeg ? 'jpeg' : 'png',
    ...(isJpeg && { quality: params.quality ?? JPEG_QUALITY }),
    ...(clip && { clip }),
    ...(isBeyondView && { captureBeyondViewport: true }),
  }
  const capture = async () => Buffer.from(((await send('Page.captureScreenshot', asked)) as { data: string }).data, 'base64')
  return captureFrame(capture, { deadlineMs: FRAME_DEADLINE_MS, guest })
}

type Whole = { area: Clip; ratio: number; rows: ReturnType<typeof viewportPiecesOf> }

async function join(ask: Ask, { area, ratio, rows }: Whole): Promise<Uint8Array> {
  const pixels = area.scale * ratio
  const lengthOf = (side: number) => Math.min(MAX_SCREENSHOT_PIXELS, Math.round(side * pixels))
  const size = { width: lengthOf(area.width), height: lengthOf(area.height) }
  const { default: sharp } = await import('sharp')
  const image: Bitmap = { ...size, data: new Uint8Array(size.width * size.height * 4) }
  for (const row of rows)
    for (const { clip, skip } of row) {
      const { data, info } = await sharp(await take(ask, clip, { format: 'png', isBeyondView: true }))
        .ensureAlpha()
        .raw()
        .toBuffer({ resolveWithObject: true })
      const at = { left: clip.x - area.x + skip.x, top: clip.y - area.y + skip.y }
      const place = { left: Math.round(at.left * pixels), top: Math.round(at.top * pixels) }
      const before = { x: Math.round((at.left - skip.x) * pixels), y: Math.round((at.top - skip.y) * pixels) }
      drawPiece(image, { ...info, data }, { ...place, skip: { x: place.left - before.x, y: place.top - before.y } })
    }
  const joined = sharp(image.data, { raw: { ...size, channels: 4 } })
  const { format, quality = JPEG_QUALITY } = ask.params
  return format === 'jpeg' ? joined.jpeg({ quality }).toBuffer() : joined.png().toBuffer()
}

/** After drawing a page in pieces, the browser no longer shows its scrollbars. */
async function bringScrollbarsBack({ send }: Ask) {
  await send('Emulation.setDeviceMetricsOverride', { width: 0, height: 0, deviceScaleFactor: 0, mobile: true })
  await send('Emulation.clearDeviceMetricsOverride')
}
