import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { ImagePreview } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import type { ToolFs } from '../../../shell/file-system/tool-fs.ts'
import { shellPath } from '../../../shell/paths/spelling.ts'
import { exceedsDecodeBudget, isCompleteImage, measureImage, type ImageFormat, type MeasuredImage } from '../../images/measure-image.ts'
import { renderImage, type Crop, type Size } from '../../images/render-image.ts'

/** Providers shrink larger pictures by themselves, and the model would name places in a space that nobody knows. */
export const PREVIEW_LIMITS = { side: 1568, pixels: 1_200_000 }
export const MAX_RENDERED_BYTES = 3_500_000
const SUPPORTED_IMAGE_FORMATS: readonly ImageFormat[] = ['png', 'jpeg', 'gif', 'webp']
const FFMPEG_UNAVAILABLE_NOTE = 'This image is in a format that has to be converted first, and ffmpeg, which does that, cannot be run here.'
const DAMAGED =
  'Could not decode the pixel data in this image: its header reads correctly and it could not be rendered. The file is likely damaged somewhere after the header. Salvaging part of it may be possible depending on the format; if it is not, say so rather than reading this file again.'

/** How much a small region is magnified at most. */
const MAX_MAGNIFICATION = 8

/** The size at which a picture is shown: its own, or the largest of its shape within the limits. */
export function imageViewSize({ height, width }: Size, limits = PREVIEW_LIMITS): Size {
  return scaled({ height, width }, Math.min(1, fitting({ height, width }, limits)))
}

/** The size at which a part of a picture is shown: as large as the limits let it be. */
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
 * A picture as the model is sent it. What can be sent as it is stays untouched, byte for byte: any new encoding
 * softens the small text that the model is to read.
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
  // The size that is announced has to be that of the pixels that are sent.
  const { height, width } = measureImage(image.bytes) ?? image
  return ok({ bytes: image.bytes, mediaType: image.mediaType, view: { width, height } })
}

/**
 * A screenshot that a browser command saved, as the model is shown it, or nothing: the command has said where the
 * file is. It is read by the chat's rules, since a program of the agent may have put a link in its place.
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
