import { isRecord } from '@tesselwick/shared/is-record.ts'
import { isLater, linePlaceOf, type LinePlace } from '../records/format/line-place.ts'
import { LINE_FEED, readSyncedLine, withFields, type Fields, type SyncedLine } from './synced-lines.ts'

/** Enough to include the time of a short line, or much of the text of a long one. */
const END_BYTES = 512

type PlacedLine = { line: SyncedLine; place: LinePlace }

/** The lines that count for a key. */
type KeyLines = {
  /** The newest line that deletes the key or sets its whole value. */
  whole?: PlacedLine
  /** For each field, the newest line that changed only this and perhaps others. */
  fields: Map<string, PlacedLine>
}

/**
 * Combines the files of all devices into one map. For each key, the newest line in any file counts; if lines name the fields that they
 * changed, the newest one for each field.
 */
export class SyncedFold {
  /** How much of each file has been read, and the last bytes of that part. */
  readonly #read = new Map<string, { to: number; end: Buffer }>()
  readonly #lines = new Map<string, KeyLines>()
  /** For each key, its newest line with the combined value. */
  readonly #newest = new Map<string, SyncedLine>()
  readonly #seen = new Set<string>()

  /**
   * Reads what was added to a file. `bytes` is its whole current content. Returns the keys that changed. Lines that were read before still
   * count, even if the file has become shorter or disappeared.
   */
  add(name: string, bytes: Uint8Array): Set<string> {
    const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    const read = this.#read.get(name)
    // If these bytes have changed, a sync service has replaced the file with another version, which must be read from the start.
    const start = read && file.subarray(read.to - read.end.length, read.to).equals(read.end) ? read.to : 0
    const end = Math.max(start, file.lastIndexOf(LINE_FEED) + 1)
    // Some sync services create a file at its full length and fill it in any order. Next time, read again from the first gap.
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
    const place = linePlaceOf(line, line.device, text)
    const seen = `${place.writer} ${place.seq} ${place.digest}`
    if (this.#seen.has(seen)) return false
    this.#seen.add(seen)
    const lines = this.#lines.get(line.key) ?? { fields: new Map<string, PlacedLine>() }
    this.#lines.set(line.key, lines)
    const placed = { line, place }
    const stands = (standing?: PlacedLine) => !standing || isLater(place, standing.place)
    if (line.t === 'set' && line.changed && isRecord(line.value)) {
      const changed = line.changed.filter((field) => stands(lines.fields.get(field)))
      for (const field of changed) lines.fields.set(field, placed)
      if (!changed.length) return false
    } else if (stands(lines.whole)) lines.whole = placed
    else return false
    this.#newest.set(line.key, combined(lines, placed))
    return true
  }

  /** A key's newest line, which may be one that deletes it. */
  newest(key: string): SyncedLine | undefined {
    return this.#newest.get(key)
  }

  /** The current values of all keys that begin with `prefix`. */
  entries(prefix = ''): Map<string, unknown> {
    const entries = new Map<string, unknown>()
    for (const [key, line] of this.#newest) if (line.t === 'set' && key.startsWith(prefix)) entries.set(key, line.value)
    return entries
  }
}

function combined({ fields, whole }: KeyLines, one: PlacedLine): SyncedLine {
  const later = Array.from(fields).filter(([, { place }]) => !whole || isLater(place, whole.place))
  const newest = later.reduce((found, [, placed]) => (isLater(placed.place, found.place) ? placed : found), whole ?? one).line
  if (!later.length || newest.t === 'del' || !isRecord(newest.value)) return newest
  // If the value was deleted or hasn't arrived, take the fields that nobody changed since from the newest line, which has them all.
  const rest = whole?.line.t === 'set' && isRecord(whole.line.value) ? whole.line.value : newest.value
  const value = later.reduce(
    (all: Fields, [field, { line }]) => (line.t === 'set' && isRecord(line.value) ? withFields(all, line.value, [field]) : all),
    rest,
  )
  return { ...newest, value } as SyncedLine
}
