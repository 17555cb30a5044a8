import { crc32 } from 'node:zlib'

/**
 * Where a line stands among all that were written, on whichever computer they are read. Two lines
 * share a place only when they are the same line, met again in a copy of its file.
 */
export type LinePlace = {
  /** When the line was made, in milliseconds. */
  at: number
  /** Which file wrote it, by a name that its copies share. */
  writer: string
  seq: number
  /** A digest of the line's text: copies that went on apart reuse a number for another line. */
  digest: number
}

export function isLater(place: LinePlace, than: LinePlace): boolean {
  if (place.at !== than.at) return place.at > than.at
  // A device's tenth log comes after its ninth.
  if (place.writer.length !== than.writer.length) return place.writer.length > than.writer.length
  if (place.writer !== than.writer) return place.writer > than.writer
  if (place.seq !== than.seq) return place.seq > than.seq
  return place.digest > than.digest
}

export function placeOf(record: { at: Date; seq: number }, writer: string, line: string): LinePlace {
  const at = record.at.getTime()
  return { at, writer, seq: record.seq, digest: digestOf(line, at) }
}

/**
 * A checksum of the line, with the low bits of its moment in front: two lines that a log and its copy
 * hold under one number were made at different moments. It takes a tenth of what parsing the line does.
 */
const digestOf = (line: string, at: number) => (at % 0x10_0000) * 0x1_0000_0000 + crc32(line)
