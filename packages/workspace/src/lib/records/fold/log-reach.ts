import type { LogHeader } from '../format/record-schemas.ts'

// Works out how much of a session's other logs the writer of each log had read. Logs are identified by their stems.

type Headers = ReadonlyMap<string, LogHeader>
/** By stem: the highest record number so far, and the highest of a record other than a header. */
type Seqs = ReadonlyMap<string, { last: number; data: number }>
/** How much of each other log the writer of one log had read, by stem. */
export type Reach = ReadonlyMap<string, number>

/**
 * The header of the session's first log, which is the one that names the fewest earlier logs. Until that log has arrived, the header of
 * another one is used.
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
 * Collects what the writer of a log had read: the logs named in its header and, recursively, those named in their headers. `known` has the
 * results for other logs, so that these needn't be followed again.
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
      // A known result already includes everything that the writers of these logs had read.
      if (reach) followed.add(named)
      else waiting.push(named)
    }
  }
  return read
}

/** Whether this log and another one each have records that the writer of the other hadn't read. */
export function isForked(stem: string, seqs: Seqs, reaches: ReadonlyMap<string, Reach>): boolean {
  const data = seqs.get(stem)?.data ?? 0
  const read = reaches.get(stem)
  return Array.from(reaches).some(
    ([other, readThere]) => other !== stem && data > (readThere.get(stem) ?? 0) && (seqs.get(other)?.data ?? 0) > (read?.get(other) ?? 0),
  )
}

/** What the header of a new log says about how much of the earlier logs has been read. The keys are sorted. */
export function continuesFrom(headers: Headers, seqs: Seqs): Record<string, number> {
  const reached = new Map<string, number>()
  const reach = (stem: string, seq: number) => reached.set(stem, Math.max(seq, reached.get(stem) ?? 0))
  // A log that has lost its header still has records.
  for (const [stem, { last }] of seqs) reach(stem, last)
  for (const { continues = {} } of headers.values()) for (const [named, seq] of Object.entries(continues)) reach(named, seq)
  return Object.fromEntries(Array.from(reached).toSorted(([one], [other]) => (one < other ? -1 : 1)))
}
