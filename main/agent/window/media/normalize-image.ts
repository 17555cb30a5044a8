import { derivedBlobName, readBlob, writeDerivedBlob } from '@tesselwick/workspace/lib/records/format/blobs.ts'
import type { MediaEdit } from '@tesselwick/workspace/lib/records/views/model-message-parts.ts'
import { keepLatest } from '../../../../src/shared/keep-latest.ts'
import { exceedsDecodeBudget, isCompleteImage, measureImage } from '../../../agent-tools/images/measure-image.ts'
import { renderImage } from '../../../agent-tools/images/render-image.ts'
import { imageViewSize, MAX_RENDERED_BYTES, PREVIEW_LIMITS } from '../../../agent-tools/model-tools/read-file/preview.ts'

const SENDABLE_MEDIA_TYPES: ReadonlySet<string> = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp'])
const MAX_RAW_BYTES = MAX_RENDERED_BYTES
const RENDER_CACHE_LIMIT = 64

const UNREADABLE_NOTE = '[An image stood here that could not be read, so it was left out.]'
const TOO_MANY_PIXELS_NOTE = '[An image stood here that has too many pixels to be opened, so it was left out.]'
const OVERSIZED_NOTE = '[An image stood here that could not be made small enough to be sent, so it was left out.]'

type Image = { bytes: Uint8Array; mediaType: string }
/** Pictures that this process has converted. Undefined for those that couldn't be converted. */
const renderCache = new Map<string, Image | undefined>()

const dropped = (note: string): MediaEdit => ({ kind: 'dropped', note })
/** Part of the file name, so that changed settings lead to new files. */
const VARIANT = `model ${PREVIEW_LIMITS.side} ${PREVIEW_LIMITS.pixels} ${MAX_RAW_BYTES}`

/** Returns a picture as it is sent to a model: unchanged if it fits, or else converted, or else a note instead. */
export async function normalizeImage({
  bytes,
  declaredMediaType,
  renderedIn,
  signal,
}: {
  bytes: Uint8Array
  declaredMediaType?: string | undefined
  /** The folder of the chat's records, where converted pictures are kept. */
  renderedIn?: string | undefined
  signal?: AbortSignal | undefined
}): Promise<MediaEdit> {
  const measured = measureImage(bytes)
  if (!measured) return dropped(UNREADABLE_NOTE)
  if (exceedsDecodeBudget(measured)) return dropped(TOO_MANY_PIXELS_NOTE)
  if (!isCompleteImage(bytes, measured)) return dropped(UNREADABLE_NOTE)
  const target = imageViewSize(measured)
  const isWithin = target.width === measured.width && target.height === measured.height
  const isSendable = SENDABLE_MEDIA_TYPES.has(measured.mediaType)
  const isHonest = declaredMediaType === undefined || declaredMediaType === measured.mediaType
  if (isSendable && isHonest && isWithin && bytes.length <= MAX_RAW_BYTES) return { kind: 'unchanged' }

  const name = derivedBlobName(bytes, VARIANT)
  let image = renderCache.get(name)
  if (!renderCache.has(name)) {
    image = await storedRendering(renderedIn, name)
    if (!image) {
      const answer = await renderImage({ bytes, maxBytes: MAX_RAW_BYTES, signal, target })
      if (answer.state === 'unavailable') {
        if (bytes.length > MAX_RAW_BYTES) return dropped(OVERSIZED_NOTE)
        return isSendable ? { kind: 'replaced', bytes, mediaType: measured.mediaType } : dropped(UNREADABLE_NOTE)
      }
      if (answer.state === 'rendered') {
        image = answer.image
        // If it can't be kept, the next launch converts it again.
        if (renderedIn !== undefined) await writeDerivedBlob(renderedIn, name, image.bytes).catch(() => {})
      }
    }
    keepLatest(renderCache, name, image, RENDER_CACHE_LIMIT)
  }
  if (!image) return dropped(isSendable ? OVERSIZED_NOTE : UNREADABLE_NOTE)
  return { kind: 'replaced', bytes: image.bytes, mediaType: image.mediaType }
}

/** Returns the converted picture that an earlier request has stored. */
async function storedRendering(renderedIn: string | undefined, name: string): Promise<Image | undefined> {
  const bytes = renderedIn === undefined ? undefined : await readBlob(renderedIn, name).catch(() => undefined)
  const measured = bytes && measureImage(bytes)
  return measured && { bytes, mediaType: measured.mediaType }
}
