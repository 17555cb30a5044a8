import { isRecord } from '@tesselwick/shared/is-record.ts'
import { host } from '../host.ts'
import { isLater, linePlaceOf, type LinePlace } from '../records/format/line-place.ts'
import { LINE_FEED, readSyncedLine, withFields, type Fields, type SeenLines, type SyncedLine } from './synced-lines.ts'

/** Enough to include the time of a short line, or much of the text of a long one. */
const END_BYTES = 512

/** What the app's log already says. Many folds read the same files. */
const logged = new Map<string, number>()
function logSkipped(name: string, skipped: number) {
  if (logged.get(name) === skipped) return
  logged.set(name, skipped)
  host.logger.warn(`${name} has lines that were skipped (${skipped}): damaged or from a newer version`)
}

type PlacedLine<Line = SyncedLine> = { line: Line; place: LinePlace }
type FieldLine = PlacedLine<Extract<SyncedLine, { t: 'set' }>>

/** The lines that count for a key. */
type KeyLines = {
  /** The newest line that deletes the key or sets its whole value. */
  whole?: PlacedLine
  /** For each field, the lines that changed only this and perhaps others. Several only if their writers hadn't read each other's. */
  fields: Map<string, FieldLine[]>
  seen: Map<string, number>
}

/**
 * Combines the files of all devices into one map. For each key, the newest line in any file counts; if lines name the fields that they
 * changed, the newest one for each field. Of `texts`, which are fields with longer texts, all versions written at the same time are kept.
 */
export class SyncedFold {
  /** How much of each file has been read, and the last bytes of that part. */
  readonly #read = new Map<string, { to: number; end: Buffer }>()
  readonly #lines = new Map<string, KeyLines>()
  /** For each key, its newest line with the combined value. */
  readonly #newest = new Map<string, SyncedLine>()
  readonly #seen = new Set<string>()
  readonly #texts: readonly string[]

  constructor(texts: readonly string[] = []) {
    this.#texts = texts
  }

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
    let skipped = 0
    for (const text of file.toString('utf8', start, end).split('\n')) {
      const line = text ? readSyncedLine(text) : undefined
      if (line && this.#take(line, text)) changed.add(line.key)
      if (text && !line) skipped++
    }
    if (skipped) logSkipped(name, skipped)
    return changed
  }

  #take(line: SyncedLine & { seq: number }, text: string) {
    const place = linePlaceOf(line, line.device, text)
    const seen = `${place.writer} ${place.seq} ${place.digest}`
    if (this.#seen.has(seen)) return false
    this.#seen.add(seen)
    const lines = this.#lines.get(line.key) ?? { fields: new Map<string, FieldLine[]>(), seen: new Map<string, number>() }
    this.#lines.set(line.key, lines)
    const { seen: read = {} } = line.t === 'set' ? line : {}
    for (const [device, seq] of [...Object.entries(read), [line.device, line.seq] as const])
      lines.seen.set(device, Math.max(seq, lines.seen.get(device) ?? -1))
    if (line.t === 'set' && line.changed && isRecord(line.value)) {
      const placed = { line, place }
      const changed = line.changed.filter((field) => !lines.fields.get(field)?.some((standing) => hasRead(standing, placed)))
      for (const field of changed) {
        const others = lines.fields.get(field)?.filter((standing) => !hasRead(placed, standing)) ?? []
        lines.fields.set(field, [...others, placed])
      }
      if (!changed.length) return false
    } else if (!lines.whole || isLater(place, lines.whole.place)) lines.whole = { line, place }
    else return false
    this.#newest.set(line.key, combined(lines, { line, place }, this.#texts))
    return true
  }

  /** The last line about a key that was read from each device. */
  seen(key: string): SeenLines {
    return Object.fromEntries(this.#lines.get(key)?.seen ?? [])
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

/** Whether the writer of a line knew another one. */
function hasRead({ line, place }: FieldLine, other: FieldLine): boolean {
  if (line.device === other.line.device || !line.seen) return isLater(place, other.place)
  return (line.seen[other.line.device] ?? -1) >= other.place.seq
}

function combined({ fields, whole }: KeyLines, one: PlacedLine, texts: readonly string[]): SyncedLine {
  const later = Array.from(fields, ([field, lines]) => ({
    field,
    lines: lines
      .filter(({ place }) => !whole || isLater(place, whole.place))
      .toSorted((first, second) => (isLater(first.place, second.place) ? 1 : -1)),
  })).filter(({ lines }) => lines.length > 0)
  const newest = later
    .flatMap(({ lines }) => lines)
    .reduce<PlacedLine>((found, placed) => (isLater(placed.place, found.place) ? placed : found), whole ?? one).line
  if (!later.length || newest.t === 'del' || !isRecord(newest.value)) return newest
  // If the value was deleted or hasn't arrived, take the fields that nobody changed since from the newest line, which has them all.
  let value: Fields = whole?.line.t === 'set' && isRecord(whole.line.value) ? whole.line.value : newest.value
  for (const { field, lines } of later) {
    const versions = lines.flatMap(({ line }): Fields[] => (isRecord(line.value) ? [line.value] : []))
    value = withFields(value, versions.at(-1) ?? {}, [field])
    if (versions.length > 1 && texts.includes(field)) value = { ...value, [field]: together(versions.map((version) => version[field])) }
  }
  return { ...newest, value } as SyncedLine
}

/** The last text, followed by the paragraphs that only the others have. */
function together(texts: readonly unknown[]): string {
  const [last = '', ...others] = texts.filter((text) => typeof text === 'string').toReversed()
  const more = others.flatMap((text) => text.split(/\n{2,}/)).filter((paragraph) => !last.includes(paragraph))
  return [last, ...new Set(more)].filter(Boolean).join('\n\n')
}
