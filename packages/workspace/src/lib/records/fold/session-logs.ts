import type { LogHeader, LogRecord } from '../format/record-schemas.ts'
import { isLater, type LinePlace } from '../format/line-place.ts'
import { continuesFrom, isForked, readOf, rootHeader, type Reach } from './log-reach.ts'

/**
 * The logs of one session: which lines have been read, how each log begins, and whether two of them diverged. Computers that take turns
 * writing start a new log each time, so there may be hundreds.
 */
export class SessionLogs {
  readonly #logs = new Map<string, { last: number; data: number; seen: SeenLines }>()
  readonly #headers = new Map<string, LogHeader>()
  readonly #headerPlaces = new Map<string, LinePlace>()
  /** Logs in which the writers of others had read messages. */
  readonly #named = new Set<string>()
  #root: LogHeader | undefined
  /** How much of the other logs each log's writer had read. */
  readonly #reaches = new Map<string, Reach>()
  /** Logs with new records since the last check for a fork. */
  readonly #grown = new Set<string>()
  #isForked = false

  /** Returns whether the line is new, rather than one repeated in a copy of its log. */
  add(record: LogRecord, place: LinePlace): boolean {
    const log = this.#logs.get(place.writer) ?? { last: 0, data: 0, seen: new SeenLines() }
    this.#logs.set(place.writer, log)
    if (!log.seen.add(place.seq, place.digest)) return false
    log.last = Math.max(log.last, record.seq)
    if (record.t === 'session') this.#addHeader(record, place)
    else log.data = Math.max(log.data, record.seq)
    this.#grown.add(place.writer)
    return true
  }

  #addHeader(header: LogHeader, place: LinePlace) {
    const stem = place.writer
    for (const [named, seq] of Object.entries(header.continues ?? {})) if (seq > 0) this.#named.add(named)
    const standing = this.#headerPlaces.get(stem)
    if (standing && !isLater(place, standing)) return
    this.#headers.set(stem, header)
    this.#headerPlaces.set(stem, place)
    this.#root = undefined
    // Most headers are those of new logs, which no other writer can have read yet.
    if (!standing && !this.#reaches.values().some((reach) => reach.has(stem))) return
    this.#reaches.clear()
    this.#isForked = false
    for (const each of this.#headers.keys()) this.#grown.add(each)
  }

  /** The header that says how the session began, or undefined until one has arrived. */
  root(): LogHeader | undefined {
    this.#root ??= rootHeader(this.#headers)
    return this.#root
  }

  continues(): Record<string, number> {
    return continuesFrom(this.#headers, this.#logs)
  }

  /** The stems of logs from which nothing has arrived, although the writers of others had read messages there. */
  unarrived(): string[] {
    return Array.from(this.#named).filter((stem) => !this.#logs.has(stem))
  }

  /** Whether two devices continued the session without having each other's latest records. */
  isForked(): boolean {
    this.#learnReaches()
    // New records can't undo a fork. Only a missing header can, and that resets this.
    this.#isForked ||= this.#grown.values().some((stem) => isForked(stem, this.#logs, this.#reaches))
    this.#grown.clear()
    return this.#isForked
  }

  /** Starts with the logs that name the fewest others, because the rest build on their results. */
  #learnReaches() {
    const unknown = Array.from(this.#headers.keys()).filter((stem) => !this.#reaches.has(stem))
    const named = new Map(unknown.map((stem) => [stem, Object.keys(this.#headers.get(stem)?.continues ?? {}).length]))
    for (const [stem] of Array.from(named).toSorted(([, one], [, other]) => one - other)) {
      this.#reaches.set(stem, readOf(stem, this.#headers, this.#reaches))
    }
  }
}

/**
 * The lines that have been read from one log. A log uses each number once. Only copies that diverged have a different line with the same
 * number, and these few are kept separately.
 */
class SeenLines {
  readonly #digests: number[] = []
  readonly #others = new Set<string>()

  /** Returns whether the line is new. */
  add(seq: number, digest: number): boolean {
    const known = this.#digests[seq]
    if (known === undefined) {
      this.#digests[seq] = digest
      return true
    }
    const other = `${seq} ${digest}`
    if (known === digest || this.#others.has(other)) return false
    this.#others.add(other)
    return true
  }
}
