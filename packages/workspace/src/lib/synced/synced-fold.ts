import { isLater, placeOf, type LinePlace } from '../records/format/line-place.ts'
import { LINE_FEED, readSyncedLine, type SyncedLine } from './synced-lines.ts'

/** Enough to hold the moment of a line that is not long, or much of the words of one that is. */
const END_BYTES = 512

/** The files of every device folded into one map: for each key the newest line across them stands. */
export class SyncedFold {
  /** How far each file was read, and its last bytes before that. */
  readonly #read = new Map<string, { to: number; end: Buffer }>()
  readonly #newest = new Map<string, { line: SyncedLine; place: LinePlace }>()
  readonly #seen = new Set<string>()

  /**
   * Takes in what a file gained since it was last given, `bytes` being all that it now holds. Answers
   * the keys whose newest line changed. What was folded stays, also when a file shrinks or goes.
   */
  add(name: string, bytes: Uint8Array): Set<string> {
    const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    const read = this.#read.get(name)
    // Other bytes in their place are another version, as a sync service puts back: the lines in it can begin anywhere.
    const start = read && file.subarray(read.to - read.end.length, read.to).equals(read.end) ? read.to : 0
    const end = Math.max(start, file.lastIndexOf(LINE_FEED) + 1)
    // Some sync services make a file at its full length and fill it in any order: from its first hole on it is read again.
    const hole = file.subarray(start, end).indexOf(0)
    const to = hole === -1 ? end : file.lastIndexOf(LINE_FEED, start + hole) + 1
    this.#read.set(name, { to, end: Buffer.from(file.subarray(Math.max(0, to - END_BYTES), to)) })
    const changed = new Set<string>()
    for (const text of file.toString('utf8', start, end).split('\n')) {
      const line = text ? readSyncedLine(text) : undefined
      if (line && this.#take(line, text)) changed.add(line.key)
    }
    return changed
  }

  #take(line: SyncedLine & { seq: number }, text: string) {
    const place = placeOf(line, line.device, text)
    const seen = `${place.writer} ${place.seq} ${place.digest}`
    if (this.#seen.has(seen)) return false
    this.#seen.add(seen)
    const standing = this.#newest.get(line.key)
    if (standing && !isLater(place, standing.place)) return false
    this.#newest.set(line.key, { line, place })
    return true
  }

  /** A key's newest line, also one that takes it away. */
  newest(key: string): SyncedLine | undefined {
    return this.#newest.get(key)?.line
  }

  /** The values that stand, by key, of the keys that begin with `prefix`. */
  entries(prefix = ''): Map<string, unknown> {
    const entries = new Map<string, unknown>()
    for (const [key, { line }] of this.#newest) if (line.t === 'set' && key.startsWith(prefix)) entries.set(key, line.value)
    return entries
  }
}
