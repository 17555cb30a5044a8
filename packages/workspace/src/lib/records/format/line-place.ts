import { crc32 } from 'node:zlib'

/**
 * The place of a line in the order of all lines, which is the same on every computer. Two lines only share a place if they are copies of
 * the same line.
 */
export type LinePlace = {
  /** When the line was made, in milliseconds. */
  at: number
  /** Identifies the file that contains the line. Copies of the file have the same name here. */
  writer: string
  seq: number
  /** A hash of the line's text. It tells lines apart that have the same number in diverging copies. */
  digest: number
}

export function isLater(place: LinePlace, than: LinePlace): boolean {
  if (place.at !== than.at) return place.at > than.at
  // A longer name has a higher number: a device's tenth log comes after its ninth.
  if (place.writer.length !== than.writer.length) return place.writer.length > than.writer.length
  if (place.writer !== than.writer) return place.writer > than.writer
  if (place.seq !== than.seq) return place.seq > than.seq
  return place.digest > than.digest
}

export function linePlaceOf(record: { at: Date; seq: number }, writer: string, line: string): LinePlace {
  const at = record.at.getTime()
  return { at, writer, seq: record.seq, digest: digestOf(line, at) }
}

/**
 * A checksum of the line, preceded by the low bits of its time, because lines with the same number in a log and its copy were written at
 * different times. Takes a tenth of the time of parsing the line.
 */
const digestOf = (line: string, at: number) => (at % 0x10_0000) * 0x1_0000_0000 + crc32(line)
