import { isUtf8 } from 'node:buffer'
import { setImmediate } from 'node:timers/promises'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { ReadFileInput, ReadFileOutput } from '@tesselwick/workspace/lib/agent-tools/tools/files.ts'
import { isBinaryFile } from 'isbinaryfile'
import { utf8Prefix } from '../../../shell/output/utf8-cuts.ts'

export const DEFAULT_READ_LIMIT = 2000
export const MAX_LINE_LENGTH = 2000
export const MAX_BYTES = 50 * 1024

type TextRead = Omit<Extract<ReadFileOutput, { state: 'text' }>, 'state' | 'filePath' | 'modifiedAt' | 'regionIgnored'>

/** Returns the requested lines, or undefined if the file isn't text. */
export async function readLines(
  given: Uint8Array,
  { limit, offset }: Pick<ReadFileInput, 'limit' | 'offset'>,
): Promise<TextRead | undefined> {
  const bytes = await utf8Of(Buffer.from(given.buffer, given.byteOffset, given.byteLength))
  if (!bytes) return undefined
  const wholeNumber = (value: number | undefined, otherwise: number) => Math.max(1, Math.floor(value ?? otherwise) || 1)
  const firstLine = wholeNumber(offset, 1)
  // Some models fill in every field and write 0 for "not set".
  const wanted = wholeNumber(limit || undefined, DEFAULT_READ_LIMIT)
  const { end, start, totalLines } = await findLines(bytes, firstLine, wanted)

  const lines: string[] = []
  let [room, linesCut, from] = [MAX_BYTES, false, start]
  let stoppedAt: TextRead['stoppedAt'] = firstLine + wanted <= totalLines ? 'limit' : undefined
  while (from < end) {
    const newline = bytes.indexOf(NEWLINE, from)
    const to = newline < 0 ? end : Math.min(newline, end)
    // A character has at most four bytes, so decode no more of a long line than is kept.
    const text = bytes.toString('utf8', from, Math.min(to, from + (MAX_LINE_LENGTH + 1) * 4))
    const line = startOfText(text, MAX_LINE_LENGTH)
    linesCut ||= line.length < text.length
    const size = Buffer.byteLength(line) + 1
    if (size > room) {
      stoppedAt = 'bytes'
      if (!lines.length) lines.push(utf8Prefix(line, room))
      break
    }
    lines.push(line)
    room -= size
    from = to + 1
  }
  return { content: lines.join('\n'), firstLine, totalLines, ...(stoppedAt && { stoppedAt }), ...(linesCut && { linesCut }) }
}

const NEWLINE = 0x0a
/** Lines are counted in slices of this size, with a pause between them for the app's other work. */
const SLICE_BYTES = 4 * 1024 * 1024

/** Finds where the wanted lines begin and end, and counts all lines. A newline at the very end doesn't begin another line. */
async function findLines(bytes: Buffer, firstLine: number, wanted: number) {
  let [start, end, newlines] = [firstLine === 1 ? 0 : bytes.length, bytes.length, 0]
  for (let slice = 0; slice < bytes.length; slice += SLICE_BYTES) {
    if (slice > 0) await setImmediate()
    const part = bytes.subarray(slice, slice + SLICE_BYTES)
    for (let at = part.indexOf(NEWLINE); at >= 0; at = part.indexOf(NEWLINE, at + 1)) {
      newlines++
      if (newlines === firstLine - 1) start = slice + at + 1
      if (newlines === firstLine - 1 + wanted) end = slice + at
    }
  }
  const hasOpenLine = bytes.length > 0 && bytes.at(-1) !== NEWLINE
  return { start, end, totalLines: newlines + Number(hasOpenLine) }
}

/** How much of a file is read to detect its encoding. */
const SAMPLE_BYTES = 4096
const NO_TEXTS = /(?!\s)\p{Cc}/u

async function utf8Of(bytes: Buffer): Promise<Buffer | undefined> {
  if (isUtf8(bytes) && !bytes.includes(0)) return bytes
  // Loaded only when needed, because the tables of older encodings are large.
  const { decodeFileText, textToShow } = await import('../../../../src/shared/file-text.ts')
  const { encoding, text } = decodeFileText(bytes.subarray(0, SAMPLE_BYTES), bytes.length > SAMPLE_BYTES)
  // Any bytes can be read as Western text, so that result proves nothing.
  const isForeign = encoding !== 'utf-8' && encoding !== 'windows-1252' && !NO_TEXTS.test(text)
  if (!isForeign) {
    if (await isBinaryFile(bytes)) return undefined
    if (isUtf8(bytes)) return bytes
  }
  return Buffer.from(textToShow(bytes).replace(/^\uFEFF/, ''))
}
