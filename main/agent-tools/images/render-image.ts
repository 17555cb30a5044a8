import { readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { runProgram } from '../../base/run-program.ts'
import { thesePictures } from '../../files/pictures/pictures.ts'
import type { Crop, Size } from '../../files/pictures/scaling/picture-jobs.ts'
import { closedFolder } from '../../base/files/closed-folder.ts'
import { exceedsDecodeBudget, MAX_DECODED_PIXELS, measureImage, type ImageFormat } from './measure-image.ts'

export type { Crop, Size }
type RenderedImage = Size & { bytes: Uint8Array; mediaType: 'image/png' | 'image/jpeg' }
type RenderAnswer =
  | { state: 'rendered'; image: RenderedImage }
  /** It cannot be decoded, or nothing makes it small enough. */
  | { state: 'failed' }
  /** There is no program here that reads its format, or nobody waits for it any more. */
  | { state: 'unavailable' }

type Asked = {
  bytes: Uint8Array
  maxBytes: number
  /** In pixels of the picture. */
  region?: Crop | undefined
  signal?: AbortSignal | undefined
  target: Size
}

/** All others are converted first. */
const READ_DIRECTLY: readonly (ImageFormat | undefined)[] = ['png', 'jpeg', 'gif', 'webp', 'tiff', 'avif']

/** Cuts, scales and encodes a picture so that it fits in `maxBytes`. */
export async function renderImage({ bytes, signal, ...asked }: Asked): Promise<RenderAnswer> {
  const measured = measureImage(bytes)
  if (measured && exceedsDecodeBudget(measured)) return { state: 'failed' }
  const source = READ_DIRECTLY.includes(measured?.format) ? bytes : await toPng(bytes, measured?.format, signal)
  if (typeof source === 'string') return { state: source }
  try {
    const picture = await thesePictures.run('render', { ...asked, source, maxPixels: MAX_DECODED_PIXELS }, undefined, signal)
    if (!picture) return { state: 'failed' }
    const { format, ...image } = picture
    return { state: 'rendered', image: { ...image, mediaType: format === 'png' ? 'image/png' : 'image/jpeg' } }
  } catch {
    return { state: signal?.aborted ? 'unavailable' : 'failed' }
  }
}

const RUN_TIMEOUT_MS = 30_000

/**
 * What ffmpeg may take a file for. Without the list it would also read playlists, which name other files:
 * one that is called a picture would show the agent what its rules close.
 */
const PICTURE_READERS =
  'png_pipe,jpeg_pipe,jpegls_pipe,jpegxl_pipe,j2k_pipe,gif,gif_pipe,webp_pipe,bmp_pipe,tiff_pipe,ico,psd_pipe,qoi_pipe,exr_pipe,dds_pipe,mov'
const READING = ['-format_whitelist', PICTURE_READERS]

/** ffmpeg knows the formats of phones, scanners and drawing programs that are not read here. */
async function toPng(
  bytes: Uint8Array,
  format: ImageFormat | undefined,
  signal: AbortSignal | undefined,
): Promise<Uint8Array | 'failed' | 'unavailable'> {
  const options = { timeoutMs: RUN_TIMEOUT_MS, ...(signal && { signal }) }
  let folder: string | undefined
  try {
    folder = await closedFolder()
    // Some formats keep their index at the end, so they are not read from a pipe.
    const [file, out] = [path.join(folder, 'source'), path.join(folder, 'picture.png')]
    await writeFile(file, bytes, { mode: 0o600 })
    const input = format === 'heic' ? await gridOf(file, options) : '0:v'
    // Not every format is measured here, and a header can say one size and the picture have another.
    const reading = ['-nostdin', '-v', 'error', ...READING, '-max_pixels', String(MAX_DECODED_PIXELS), '-i', file]
    const { code, notFound } = await runProgram('ffmpeg', [...reading, '-map', input, '-frames:v', '1', out], options)
    if (notFound || signal?.aborted) return 'unavailable'
    return code === 0 ? await readFile(out) : 'failed'
  } catch {
    // Without room on the disk nothing is converted; callers go on with the picture as it is.
    return 'unavailable'
  } finally {
    if (folder) await rm(folder, { force: true, recursive: true })
  }
}

/** Photos of some phones are grids of tiles, whose first stream is only a corner of the picture. */
async function gridOf(file: string, options: { timeoutMs: number; signal?: AbortSignal }): Promise<string> {
  const args = ['-v', 'error', ...READING, '-show_entries', 'stream_group=index,type', '-of', 'csv=p=0', file]
  const grid = /^(\d+),Tile Grid/m.exec((await runProgram('ffprobe', args, options)).stdout)
  return grid ? `0:g:${grid[1]}` : '0:v'
}
