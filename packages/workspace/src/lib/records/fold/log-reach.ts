import type { LogHeader } from '../format/record-schemas.ts'

// How far the writer of each log had read its session's other logs. Stems name the logs.

type Headers = ReadonlyMap<string, LogHeader>
/** By stem: the highest number folded, and the highest of a record other than the header. */
type Seqs = ReadonlyMap<string, { last: number; data: number }>
/** What the writer of one log had read of the others, by their stems. */
export type Reach = ReadonlyMap<string, number>

/**
 * The header of the log in which the session was first written: the one that names the fewest
 * earlier logs. Another serves in its place until that log has arrived.
 */
export function rootHeader(headers: Headers): LogHeader | undefined {
  let root: { stem: string; header: LogHeader; named: number; sum: number } | undefined
  for (const [stem, header] of headers) {
    const seqs = Object.values(header.continues ?? {})
    const found = { stem, header, named: seqs.length, sum: seqs.reduce((sum, seq) => sum + seq, 0) }
    const difference = root ? found.named - root.named || found.sum - root.sum || (found.stem < root.stem ? -1 : 1) : -1
    if (difference < 0) root = found
  }
  return root?.header
}

/**
 * What the writer of a log had read: what its header names, and what those logs' headers name in turn.
 * `known` holds the answers for other logs, which spare following them again.
 */
export function readOf(stem: string, headers: Headers, known: ReadonlyMap<string, Reach> = new Map()): Reach {
  const read = new Map<string, number>()
  const followed = new Set<string>()
  const waiting = [stem]
  for (let log = waiting.pop(); log !== undefined; log = waiting.pop()) {
    if (followed.has(log)) continue
    followed.add(log)
    const reach = known.get(log)
    for (const [named, seq] of reach ?? Object.entries(headers.get(log)?.continues ?? {})) {
      read.set(named, Math.max(seq, read.get(named) ?? 0))
      // An answer has all in it that the logs named there had read.
      if (reach) followed.add(named)
      else waiting.push(named)
    }
  }
  return read
}

/** Whether a log and another each gained records that the other's writer had not read. */
export function isForked(stem: string, seqs: Seqs, reaches: ReadonlyMap<string, Reach>): boolean {
  const data = seqs.get(stem)?.data ?? 0
  const read = reaches.get(stem)
  return Array.from(reaches).some(
    ([other, readThere]) => other !== stem && data > (readThere.get(stem) ?? 0) && (seqs.get(other)?.data ?? 0) > (read?.get(other) ?? 0),
  )
}

/** What a new log would carry on from, its keys in order. */
export function continuesFrom(headers: Headers, seqs: Seqs): Record<string, number> {
  const reached = new Map<string, number>()
  const reach = (stem: string, seq: number) => reached.set(stem, Math.max(seq, reached.get(stem) ?? 0))
  for (const [stem, { continues = {} }] of headers) {
    reach(stem, seqs.get(stem)?.last ?? 0)
    for (const [named, seq] of Object.entries(continues)) reach(named, seq)
  }
  return Object.fromEntries(Array.from(reached).toSorted(([one], [other]) => (one < other ? -1 : 1)))
}
