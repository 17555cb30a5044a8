/*
 * Builds the caption that names a capture's app build, screen and time, and draws it in a band
 * added below the picture. `stamped` takes the given picture or fetches the stored one, and
 * returns it unchanged when there is no metadata or no drawing context. Otherwise it picks the
 * long or short wording by width, shortens that to fit, and paints it.
 */
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import type { Capture, CaptureBuild, CaptureMeta } from '../../../shared/captures.ts'
import { formatTimestamp } from '../../kit/tools/format-time.ts'
import { captureUrl } from './capture-url.ts'
import { pngOf } from './png-of.ts'

// In CSS pixels.
const BAND_HEIGHT = 28
const FONT_SIZE = 12
const PADDING = 8
/** A narrower picture has only room for the build. */
const FULL_LINE_MIN_WIDTH = 640

/** The line below a capture that says what it shows. */
export const stampLine = ({ build, chatTitle, screen, takenAt }: CaptureMeta, wide: boolean): string =>
  wide
    ? [
        `${APP_NAME} ${build.env === 'development' ? developmentWords(build) : buildWords(build)}`,
        chatTitle === undefined ? screen : `${screen} “${chatTitle}”`,
        formatTimestamp(takenAt),
      ].join(' · ')
    : buildWords(build)

export function buildWords(build: CaptureBuild): string {
  if (build.env === 'development') return developmentWords(build)
  // A preview without a name would end in a space, which `trimEnd` removes.
  return build.env === 'preview' ? `${build.version} preview ${build.name ?? ''}`.trimEnd() : build.version
}

function developmentWords({ commit, name, version }: CaptureBuild): string {
  // Empty or missing values drop out, so version 1.2.0 with only commit abc gives "1.2.0 dev ·
  // abc".
  const checkout = [name, commit].filter(Boolean).join(' ')
  return `${version} dev${checkout && ` · ${checkout}`}`
}

/** A capture with a line below it that says what it shows. `picture` replaces the stored picture. */
export async function stamped(capture: Capture, picture?: Blob): Promise<Blob> {
  const bare = picture ?? (await readPicture(capture))
  const { meta } = capture
  if (!meta) return bare
  const image = await createImageBitmap(bare)
  const canvas = document.createElement('canvas')
  // A ratio of 1.5 rounds to 2 and gives a band of 56 pixels. The minimum of 1 keeps the band from
  // vanishing at ratios below 0.5.
  const scale = Math.max(1, Math.round(devicePixelRatio))
  const band = BAND_HEIGHT * scale
  canvas.width = image.width
  canvas.height = image.height + band
  const ctx = canvas.getContext('2d')
  if (!ctx) return bare
  ctx.drawImage(image, 0, 0)
  ctx.fillStyle = '#111113'
  ctx.fillRect(0, image.height, image.width, band)
  ctx.fillStyle = 'rgb(255 255 255 / 80%)'
  ctx.font = `${FONT_SIZE * scale}px ui-monospace, SFMono-Regular, Menlo, monospace`
  ctx.textBaseline = 'middle'
  // At scale 2, a picture 1200 pixels wide counts as 600, so it gets the short line.
  const line = stampLine(meta, image.width / scale >= FULL_LINE_MIN_WIDTH)
  ctx.fillText(fitted(ctx, line, image.width - 2 * PADDING * scale), PADDING * scale, image.height + band / 2)
  return pngOf(canvas)
}

export async function readPicture(capture: Capture): Promise<Blob> {
  const answer = await fetch(captureUrl(capture))
  if (!answer.ok) throw new Error('The image is gone')
  return answer.blob()
}

function fitted(ctx: CanvasRenderingContext2D, line: string, width: number): string {
  if (ctx.measureText(line).width <= width) return line
  // Splits by code point, so that cutting can't halve an emoji's surrogate pair.
  const letters = Array.from(line)
  while (letters.length && ctx.measureText(`${letters.join('')}…`).width > width) letters.pop()
  return letters.length ? `${letters.join('').trimEnd()}…` : ''
}
