import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { ImagePreview } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import type { ToolFs } from '../../../shell/file-system/tool-fs.ts'
import { shellPath } from '../../../shell/paths/spelling.ts'
import { exceedsDecodeBudget, isCompleteImage, measureImage, type ImageFormat, type MeasuredImage } from '../../images/measure-image.ts'
import { renderImage, type Crop, type Size } from '../../images/render-image.ts'

/** Providers shrink larger pictures themselves. The model would then name places in coordinates that the app doesn't know. */
export const PREVIEW_LIMITS = { side: 1568, pixels: 1_200_000 }
export const MAX_RENDERED_BYTES = 3_500_000
const SUPPORTED_IMAGE_FORMATS: readonly ImageFormat[] = ['png', 'jpeg', 'gif', 'webp']
const FFMPEG_UNAVAILABLE_NOTE = 'This image is in a format that has to be converted first, and ffmpeg, which does that, cannot be run here.'
const DAMAGED =
  'Could not decode the pixel data in this image: its header reads correctly and it could not be rendered. The file is likely damaged somewhere after the header. Salvaging part of it may be possible depending on the format; if it is not, say so rather than reading this file again.'

/** The most that a small region is magnified. */
const MAX_MAGNIFICATION = 8

/** Returns the size at which to show a picture: its own, or the largest within the limits that keeps its shape. */
export function imageViewSize({ height, width }: Size, limits = PREVIEW_LIMITS): Size {
  return scaled({ height, width }, Math.min(1, fitting({ height, width }, limits)))
}

/** Returns the size at which to show a part of a picture, as large as the limits allow. */
export function magnifiedSize(part: Size): Size {
  return scaled(part, Math.min(MAX_MAGNIFICATION, fitting(part, PREVIEW_LIMITS)))
}

const fitting = ({ height, width }: Size, { pixels, side }: typeof PREVIEW_LIMITS) =>
  Math.min(side / Math.max(width, height), Math.sqrt(pixels / (width * height)))
const scaled = ({ height, width }: Size, by: number): Size => ({
  width: Math.max(1, Math.floor(width * by)),
  height: Math.max(1, Math.floor(height * by)),
})

type Preview = { bytes: Uint8Array; mediaType: string; view: Size }

type Asked = { bytes: Uint8Array; measured: MeasuredImage; target: Size; region?: Crop; signal?: AbortSignal | undefined }

/**
 * Returns a picture as it is sent to the model. A picture that already fits is sent unchanged, because encoding it again would blur small
 * text.
 */
export async function previewImage({ bytes, measured, region, signal, target }: Asked): Promise<Result<Preview>> {
  const file = { width: measured.width, height: measured.height }
  const isSendable = !region && SUPPORTED_IMAGE_FORMATS.includes(measured.format) && bytes.length <= MAX_RENDERED_BYTES
  const asItIs: Preview = { bytes, mediaType: measured.mediaType, view: file }
  if (isSendable && target.width === file.width && target.height === file.height) return ok(asItIs)

  const answer = await renderImage({ bytes, maxBytes: MAX_RENDERED_BYTES, region, signal, target })
  if (answer.state === 'unavailable') return isSendable ? ok(asItIs) : fail(new Error(FFMPEG_UNAVAILABLE_NOTE))
  if (answer.state === 'failed') return fail(new Error(DAMAGED))
  const { image } = answer
  // Report the size of the pixels that are actually sent.
  const { height, width } = measureImage(image.bytes) ?? image
  return ok({ bytes: image.bytes, mediaType: image.mediaType, view: { width, height } })
}

/**
 * Returns a browser command's screenshot for the model, or undefined if it can't be shown, since the command has already said where the
 * file is. It is read under the chat's rules, because a program of the agent may have replaced it by a link.
 */
export async function browserScreenshot(
  { fs }: Pick<ToolFs, 'fs'>,
  hostPath: string,
  signal?: AbortSignal,
): Promise<ImagePreview | undefined> {
  const bytes = await fs.readFileBuffer(shellPath(hostPath)).catch(() => undefined)
  const measured = bytes && measureImage(bytes)
  if (!bytes || !measured || exceedsDecodeBudget(measured) || !isCompleteImage(bytes, measured)) return undefined
  const preview = await previewImage({ bytes, measured, target: imageViewSize(measured), signal })
  return preview.ok ? imagePreview(measured, preview.value) : undefined
}

export const imagePreview = ({ height, width }: Size, { bytes, mediaType, view }: Preview): ImagePreview => ({
  base64Data: Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  mimeType: mediaType,
  width,
  height,
  viewWidth: view.width,
  viewHeight: view.height,
})
