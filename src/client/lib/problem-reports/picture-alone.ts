import type { FeedbackImageType } from '../../../shared/problem-reports/feedback-images.ts'

type Bytes = Uint8Array<ArrayBuffer>

/**
 * A picture without what its file says besides, which nobody sees who looks at it: what a window showed as it was captured, or where a
 * photo was taken.
 */
export function pictureAlone(picture: Bytes, type: FeedbackImageType): Bytes[] {
  if (type === 'image/png') return withoutNotes(picture)
  return type === 'image/jpeg' ? withoutCameraNotes(picture) : [picture]
}

const viewOf = (bytes: Bytes) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)

const PNG_SIGNATURE_BYTES = 8
/** A chunk's length, type and check sum. */
const CHUNK_FRAME_BYTES = 12
const NOTES: ReadonlySet<string> = new Set(['eXIf', 'iTXt', 'tEXt', 'zTXt'])

function withoutNotes(png: Bytes): Bytes[] {
  const view = viewOf(png)
  const kept = [png.subarray(0, PNG_SIGNATURE_BYTES)]
  for (let start = PNG_SIGNATURE_BYTES; start + CHUNK_FRAME_BYTES <= png.length;) {
    const end = start + CHUNK_FRAME_BYTES + view.getUint32(start)
    if (!NOTES.has(String.fromCharCode(...png.subarray(start + 4, start + 8)))) kept.push(png.subarray(start, end))
    start = end
  }
  return kept
}

/** Exif and XMP, and what photo agencies write. */
const CAMERA_NOTES: ReadonlySet<number> = new Set([0xe1, 0xed])
const PICTURE_DATA = 0xda

function withoutCameraNotes(jpeg: Bytes): Bytes[] {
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
  return [...kept, jpeg.subarray(start)]
}

const EXIF_HEAD_BYTES = 10
const ORIENTATION = 0x0112

/** Of a segment of notes, only how the picture is to be turned; nothing where it stands upright. */
function turnedBy(segment: Bytes): Bytes {
  const notes = segment.subarray(EXIF_HEAD_BYTES)
  const nothing = segment.subarray(0, 0)
  if (String.fromCharCode(...segment.subarray(4, 8)) !== 'Exif' || notes.length < 10) return nothing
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
