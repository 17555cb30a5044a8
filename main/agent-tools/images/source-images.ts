/*
 * Checks a picture's bytes and returns them for sending, re-rendered if needed, or an error that
 * tells the agent what to do instead. The checks run from measurement to decode budget to
 * completeness, so bytes that fail one never reach renderImage. What passes is either returned as
 * it is or rendered, and the renderer's state picks the outcome.
 */
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { exceedsDecodeBudget, isCompleteImage, isScreenJpeg, measureImage, type ImageFormat } from './measure-image.ts'
import { renderImage } from './render-image.ts'

const ACCEPTED_FORMATS: readonly ImageFormat[] = ['png', 'jpeg', 'webp']
/** Kept low because one request can hold several pictures. */
const MAX_SOURCE_BYTES = 10 * 1024 * 1024

type Source = {
  bytes: Uint8Array
  /** The path as the agent wrote it. */
  path: string
  signal?: AbortSignal
}

/** Returns a source picture ready to send, or why it can't be sent. A picture that already fits is sent unchanged. */
export async function prepareSourceImage({ bytes, path, signal }: Source): Promise<Result<Uint8Array>> {
  const refused = (why: string) => fail(new Error(`Source image ${path} ${why}`))
  const measured = measureImage(bytes)
  if (!measured) return refused('is not readable as an image. It may be truncated, or it may not be the format its name claims.')
  const { format, height, width } = measured
  if (exceedsDecodeBudget(measured)) return refused(`is ${width}x${height}, too large to decode. Downscale it and pass the smaller copy.`)
  // Completeness is tested for accepted formats only; a picture in another format goes on to
  // renderImage, whose failure then names the format.
  const isAccepted = ACCEPTED_FORMATS.includes(format)
  if (isAccepted && !isCompleteImage(bytes, measured))
    return refused('is incomplete: the file ends before the image data does. Re-export it and pass the whole file.')
  const fits = bytes.length <= MAX_SOURCE_BYTES
  if (isAccepted && fits && isScreenJpeg(bytes)) return ok(bytes)

  // The target repeats the measured width and height, so the limit to meet is in bytes. A 12 MiB
  // PNG has 12,582,912 bytes against 10,485,760, so it doesn't fit and is rendered here.
  const rendered = await renderImage({ bytes, maxBytes: MAX_SOURCE_BYTES, signal, target: { height, width } })
  switch (rendered.state) {
    case 'rendered':
      return ok(rendered.image.bytes)
    case 'failed':
      return isAccepted
        ? refused('could not be reduced to a size the image model accepts. Downscale it and pass the smaller copy.')
        : refused(
            `is in a format the image model does not accept (${format.toUpperCase()}), and it could not be converted here. Pass a PNG, JPEG, or WebP copy instead.`,
          )
    case 'unavailable':
      return fits
        ? ok(bytes)
        : refused('is too large to send, and it could not be resized on this system. Downscale it and pass the smaller copy.')
  }
}
