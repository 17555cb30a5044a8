import { rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { closedFolder } from '../closed-folder.ts'
import { exceedsDecodeBudget, MAX_DECODED_PIXELS, measureImage } from './measure-image.ts'

export type Size = { width: number; height: number }
export type Crop = Size & { left: number; top: number }
export type RenderedImage = Size & { bytes: Uint8Array; mediaType: 'image/png' | 'image/jpeg' }
export type RenderAnswer =
  | { state: 'rendered'; image: RenderedImage }
  /** It cannot be decoded, or nothing makes it small enough. */
  | { state: 'failed' }
  /** There is no program here to do it. */
  | { state: 'unavailable' }

type Asked = {
  bytes: Uint8Array
  maxBytes: number
  /** In pixels of the picture. */
  region?: Crop | undefined
  signal?: AbortSignal | undefined
  target: Size
}

const SHRINK_STEPS = 6
const SHRINK_FACTOR = 0.7
const JPEG_STEPS: readonly { quality: number; pixelFormat?: string }[] = [
  { quality: 2 },
  { quality: 4, pixelFormat: 'yuvj420p' },
  { quality: 8, pixelFormat: 'yuvj420p' },
]
const HEIF_FORMATS: readonly string[] = ['avif', 'heic']
const RUN_TIMEOUT_MS = 30_000

/**
 * What ffmpeg may take a file for. Without the list it would also read playlists, which name other files:
 * one that is called a picture would show the agent what its rules close.
 */
const PICTURE_READERS =
  'png_pipe,jpeg_pipe,jpegls_pipe,jpegxl_pipe,j2k_pipe,gif,gif_pipe,webp_pipe,bmp_pipe,tiff_pipe,ico,psd_pipe,qoi_pipe,exr_pipe,dds_pipe,mov'

/**
 * Cuts, scales and encodes a picture so that it fits in `maxBytes`. Most are screenshots, charts and pages, whose
 * small text an exact encoding keeps; others come after, and smaller sizes last.
 */
export async function renderImage({ bytes, maxBytes, region, signal, target }: Asked): Promise<RenderAnswer> {
  const measured = measureImage(bytes)
  if (measured && exceedsDecodeBudget(measured)) return { state: 'failed' }
  let folder: string | undefined
  try {
    let file: string
    try {
      folder = await closedFolder()
      // Some formats keep their index at the end, so they are not read from a pipe.
      file = path.join(folder, 'source')
      await writeFile(file, bytes, { mode: 0o600 })
    } catch {
      // Without room on the disk there is no rendering; callers go on with the picture as it is.
      return { state: 'unavailable' }
    }
    const input = measured && HEIF_FORMATS.includes(measured.format) ? await pictureInput(file, signal) : PLAIN_INPUT
    return await firstThatFits({ file, input, maxBytes, region, signal, target })
  } finally {
    if (folder) await rm(folder, { force: true, recursive: true })
  }
}

type Staged = Omit<Asked, 'bytes'> & { file: string; input: string }

async function firstThatFits({ target, ...staged }: Staged): Promise<RenderAnswer> {
  let size = target
  for (let step = 0; step < SHRINK_STEPS; step++) {
    let isTooLarge = false
    for (const encoding of ['png' as const, ...JPEG_STEPS]) {
      const encoded = await runFfmpeg({ ...staged, target: size }, encoding)
      if (encoded === 'unavailable') return { state: 'unavailable' }
      if (encoded === 'too-large') isTooLarge = true
      else if (encoded !== 'failed')
        return { state: 'rendered', image: { ...size, bytes: encoded, mediaType: encoding === 'png' ? 'image/png' : 'image/jpeg' } }
    }
    // What cannot be decoded is not helped by another size.
    if (!isTooLarge) break
    const shrink = (side: number) => Math.max(1, Math.floor(side * SHRINK_FACTOR))
    size = { width: shrink(size.width), height: shrink(size.height) }
    if (size.width === 1 && size.height === 1) break
  }
  return { state: 'failed' }
}

const PLAIN_INPUT = '[0:v]'

/** Photos of some phones are grids of tiles, whose first stream is only a corner of the picture. */
async function pictureInput(file: string, signal: AbortSignal | undefined): Promise<string> {
  const args = ['-v', 'error', '-format_whitelist', PICTURE_READERS, '-show_entries', 'stream_group=index,type', '-of', 'csv=p=0', file]
  const { execa } = await import('execa')
  const { stdout } = await execa('ffprobe', args, options(signal))
  const grid = /^(\d+),Tile Grid/m.exec(Buffer.from(stdout ?? []).toString())
  return grid ? `[0:g:${grid[1]}]` : PLAIN_INPUT
}

const options = (signal: AbortSignal | undefined) =>
  ({ encoding: 'buffer', reject: false, stdin: 'ignore', timeout: RUN_TIMEOUT_MS, ...(signal && { cancelSignal: signal }) }) as const

async function runFfmpeg(
  { file, input, maxBytes, region, signal, target: { height, width } }: Staged,
  encoding: 'png' | (typeof JPEG_STEPS)[number],
): Promise<Uint8Array | 'failed' | 'too-large' | 'unavailable'> {
  const crop = region ? [`crop=${region.width}:${region.height}:${region.left}:${region.top}`] : []
  const steps = [...crop, `scale=${width}:${height}:flags=lanczos`].join(',')
  // What is transparent becomes white, as on a page, where the encoding has no transparency.
  const onWhite = ['-f', 'lavfi', '-i', `color=c=white:s=${width}x${height}`]
  const filtering =
    encoding === 'png'
      ? ['-filter_complex', `${input}${steps}`]
      : [...onWhite, '-filter_complex', `${input}${steps}[fg];[1:v][fg]overlay=format=auto`]
  const encoder =
    encoding === 'png'
      ? ['-c:v', 'png']
      : ['-c:v', 'mjpeg', '-pix_fmt', encoding.pixelFormat ?? 'yuvj444p', '-q:v', String(encoding.quality)]
  // Not every format is measured here, and a header can say one size and the picture have another.
  const budget = ['-max_pixels', String(MAX_DECODED_PIXELS)]
  const reading = ['-y', '-hide_banner', '-loglevel', 'error', '-format_whitelist', PICTURE_READERS, ...budget, '-i', file]
  const args = [...reading, ...filtering, '-frames:v', '1', '-f', 'image2', ...encoder, 'pipe:1']
  const { execa } = await import('execa')
  const run = await execa('ffmpeg', args, { ...options(signal), maxBuffer: { stdout: maxBytes + 1 } })
  // It is stopped as soon as it has written too much.
  if (run.isMaxBuffer) return 'too-large'
  if (run.exitCode === undefined) return 'unavailable'
  if (run.exitCode !== 0 || run.stdout.length === 0) return 'failed'
  return run.stdout.length <= maxBytes ? run.stdout : 'too-large'
}
