import type { FeedbackImageType } from '../../../shared/problem-reports/feedback-images.ts'

type Bytes = Uint8Array<ArrayBuffer>

/**
 * Returns a picture without its file's hidden data, which nobody notices when looking at the picture: what a window showed when it was
 * captured, where a photo was taken or, after the end of the picture, a short film of the moments around it and the picture before it was
 * cropped.
 */
export function pictureAlone(picture: Bytes, type: FeedbackImageType): Bytes[] {
  switch (type) {
    case 'image/png':
      return pngAlone(picture)
    case 'image/jpeg':
      return jpegAlone(picture)
    case 'image/webp':
      return webpAlone(picture)
    case 'image/gif':
      return [picture]
  }
}

const viewOf = (bytes: Bytes) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
const lettersOf = (bytes: Bytes) => String.fromCharCode(...bytes)

const PNG_SIGNATURE_BYTES = 8
/** The length, type and checksum of a chunk. */
const CHUNK_FRAME_BYTES = 12
const NOTES: ReadonlySet<string> = new Set(['eXIf', 'iTXt', 'tEXt', 'zTXt'])

function pngAlone(png: Bytes): Bytes[] {
  const view = viewOf(png)
  const kept = [png.subarray(0, PNG_SIGNATURE_BYTES)]
  for (let start = PNG_SIGNATURE_BYTES; start + CHUNK_FRAME_BYTES <= png.length;) {
    const end = start + CHUNK_FRAME_BYTES + view.getUint32(start)
    const type = lettersOf(png.subarray(start + 4, start + 8))
    if (!NOTES.has(type)) kept.push(png.subarray(start, end))
    if (type === 'IEND') break
    start = end
  }
  return kept
}

const RIFF_HEAD_BYTES = 12
const WEBP_NOTES: ReadonlySet<string> = new Set(['EXIF', 'XMP '])
/** The flags in a WebP's main chunk that announce such data. */
const HAS_NOTES = 0b1100

function webpAlone(webp: Bytes): Bytes[] {
  if (webp.length < RIFF_HEAD_BYTES) return [webp]
  const view = viewOf(webp)
  const kept: Bytes[] = []
  const pictureEnd = Math.min(webp.length, 8 + view.getUint32(4, true))
  for (let start = RIFF_HEAD_BYTES; start + 8 <= pictureEnd;) {
    const length = view.getUint32(start + 4, true)
    const end = start + 8 + length + (length % 2)
    const type = lettersOf(webp.subarray(start, start + 4))
    const chunk = webp.slice(start, Math.min(end, pictureEnd))
    if (type === 'VP8X' && length > 0) chunk[8] &= ~HAS_NOTES
    if (!WEBP_NOTES.has(type)) kept.push(chunk)
    start = end
  }
  const head = webp.slice(0, RIFF_HEAD_BYTES)
  viewOf(head).setUint32(4, 4 + kept.reduce((sum, { length }) => sum + length, 0), true)
  return [head, ...kept]
}

/** Exif, XMP and the data of photo agencies. */
const CAMERA_NOTES: ReadonlySet<number> = new Set([0xe1, 0xed])
const PICTURE_DATA = 0xda

function jpegAlone(jpeg: Bytes): Bytes[] {
  const view = viewOf(jpeg)
  const kept = [jpeg.subarray(0, 2)]
  let start = 2
  while (start + 4 <= jpeg.length && jpeg[start] === 0xff && jpeg[start + 1] !== PICTURE_DATA) {
    const end = start + 2 + view.getUint16(start + 2)
    const segment = jpeg.subarray(start, end)
    if (CAMERA_NOTES.has(jpeg[start + 1])) kept.push(turnedBy(segment))
    else kept.push(segment)
    start = end
  }
  return [...kept, jpeg.subarray(start, endOfJpeg(jpeg, start))]
}

const PICTURE_END = 0xd9

/**
 * Returns the position after the marker that ends the picture whose data begins at `start`. Progressive pictures have tables between their
 * parts.
 */
function endOfJpeg(jpeg: Bytes, start: number): number {
  for (let at = jpeg.indexOf(0xff, start); at >= 0 && at + 1 < jpeg.length; at = jpeg.indexOf(0xff, at)) {
    const mark = jpeg[at + 1]
    if (mark === PICTURE_END) return at + 2
    // Within the data, a 0 after 0xff means that this isn't a marker, and restart markers have no length.
    const hasLength = mark !== 0 && mark !== 0xff && (mark < 0xd0 || mark > 0xd7) && at + 3 < jpeg.length
    at += hasLength ? 2 + viewOf(jpeg).getUint16(at + 2) : mark === 0xff ? 1 : 2
  }
  return jpeg.length
}

const EXIF_HEAD_BYTES = 10
const ORIENTATION = 0x0112

/** Returns a segment that only keeps the picture's rotation, or nothing if the picture isn't rotated. */
function turnedBy(segment: Bytes): Bytes {
  const notes = segment.subarray(EXIF_HEAD_BYTES)
  const nothing = segment.subarray(0, 0)
  if (lettersOf(segment.subarray(4, 8)) !== 'Exif' || notes.length < 10) return nothing
  const view = viewOf(notes)
  const isLittle = view.getUint16(0) === 0x4949
  const first = view.getUint32(4, isLittle)
  const count = first + 2 <= notes.length ? view.getUint16(first, isLittle) : 0
  for (let entry = first + 2; entry < first + 2 + 12 * count && entry + 12 <= notes.length; entry += 12) {
    if (view.getUint16(entry, isLittle) !== ORIENTATION) continue
    const turn = view.getUint16(entry + 8, isLittle)
    const head = [0xff, 0xe1, 0, 34, ...new TextEncoder().encode('Exif\0\0MM'), 0, 42, 0, 0, 0, 8]
    return Uint8Array.from([...head, 0, 1, 1, 0x12, 0, 3, 0, 0, 0, 1, 0, turn, 0, 0, 0, 0, 0, 0])
  }
  return nothing
}
