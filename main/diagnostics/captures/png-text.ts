import { crc32 } from 'node:zlib'

// Stores a picture's metadata inside the file, as an international text chunk of the PNG format. It comes right after the header, so that
// reading the start of the file is enough.

const SIGNATURE = Buffer.from('\x89PNG\r\n\x1A\n', 'latin1')
export const CAPTURE_KEYWORD = 'tesselwick-capture'
/** Uncompressed, without a language or a translated keyword. */
const HEAD = Buffer.from(`${CAPTURE_KEYWORD}\0\0\0\0\0`, 'latin1')

type Chunk = { type: string; data: Buffer; start: number; end: number }

export const isPng = (bytes: Uint8Array): boolean => SIGNATURE.equals(bytes.subarray(0, SIGNATURE.length))

/** The width in a PNG's header, in pixels. */
export const pngWidth = (png: Uint8Array): number => Buffer.from(png.buffer, png.byteOffset, png.byteLength).readUInt32BE(16)

/** The chunks of a PNG, in order. Stops at one that was cut off. */
export function chunksOf(png: Uint8Array): Chunk[] {
  const bytes = Buffer.from(png.buffer, png.byteOffset, png.byteLength)
  const chunks: Chunk[] = []
  for (let start = SIGNATURE.length; start + 12 <= bytes.length;) {
    const length = bytes.readUInt32BE(start)
    const type = bytes.toString('latin1', start + 4, start + 8)
    const end = start + 12 + length
    if (end > bytes.length) break
    chunks.push({ type, data: bytes.subarray(start + 8, start + 8 + length), start, end })
    if (type === 'IEND') break
    start = end
  }
  return chunks
}

const isCaptureText = ({ data, type }: Chunk) =>
  type === 'iTXt' && data.subarray(0, CAPTURE_KEYWORD.length + 1).equals(HEAD.subarray(0, CAPTURE_KEYWORD.length + 1))

/** Returns the PNG with `value` as its metadata, replacing any earlier one. */
export function withCaptureText(png: Uint8Array, value: unknown): Buffer {
  if (!isPng(png)) throw new Error('Not a PNG')
  const text = chunk('iTXt', Buffer.concat([HEAD, Buffer.from(JSON.stringify(value))]))
  const kept = chunksOf(png).filter((each) => !isCaptureText(each))
  const parts = kept.flatMap(({ end, start, type }) => [png.subarray(start, end), ...(type === 'IHDR' ? [text] : [])])
  return Buffer.concat([SIGNATURE, ...parts])
}

/** The parsed metadata before a PNG's picture data. Undefined if there is none or it can't be parsed. */
export function readCaptureText(png: Uint8Array): unknown {
  if (!isPng(png)) return undefined
  const chunks = chunksOf(png)
  const picture = chunks.findIndex(({ type }) => type === 'IDAT')
  const found = (picture < 0 ? chunks : chunks.slice(0, picture)).find(isCaptureText)
  if (!found) return undefined
  const afterLanguage = found.data.indexOf(0, CAPTURE_KEYWORD.length + 3) + 1
  const start = found.data.indexOf(0, afterLanguage) + 1
  if (!afterLanguage || !start) return undefined
  try {
    return JSON.parse(found.data.toString('utf8', start))
  } catch {
    return undefined
  }
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)]
  length.writeUInt32BE(data.length)
  check.writeUInt32BE(crc32(body))
  return Buffer.concat([length, body, check])
}
