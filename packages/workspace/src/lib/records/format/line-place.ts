import { hash } from 'node:crypto'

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
  if (place.writer !== than.writer) return place.writer > than.writer
  if (place.seq !== than.seq) return place.seq > than.seq
  return place.digest > than.digest
}

/** Fifty-two bits of the text's SHA-256, which a number holds exactly. */
export const lineDigest = (line: string) => parseInt(hash('sha256', line).slice(0, 13), 16)
