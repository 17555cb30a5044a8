import type { LogHeader } from '../format/chat-records.ts'

// How far the writer of each log had read its session's other logs. Stems name the logs.

export type Headers = ReadonlyMap<string, LogHeader>
/** By stem: the highest number folded, and the highest of a record other than the header. */
export type Seqs = ReadonlyMap<string, { last: number; data: number }>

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

/** What the writer of a log had read, by stem: what its header names, and what those logs' headers name in turn. */
export function readOf(stem: string, headers: Headers): Map<string, number> {
  const read = new Map<string, number>()
  const visited = new Set([stem])
  // Iterating reaches the stems that are added on the way.
  for (const log of visited) {
    for (const [named, seq] of Object.entries(headers.get(log)?.continues ?? {})) {
      read.set(named, Math.max(seq, read.get(named) ?? 0))
      visited.add(named)
    }
  }
  return read
}

/** Whether two logs each gained records that the other's writer had not read. */
export function isForked(headers: Headers, seqs: Seqs, readBy = (stem: string) => readOf(stem, headers)): boolean {
  const written = Array.from(headers.keys(), (stem) => ({ stem, data: seqs.get(stem)?.data ?? 0 })).filter(({ data }) => data > 0)
  if (written.length < 2) return false
  const logs = written.map((log) => ({ ...log, read: readBy(log.stem) }))
  return logs.some((one, index) =>
    logs.slice(index + 1).some((other) => one.data > (other.read.get(one.stem) ?? 0) && other.data > (one.read.get(other.stem) ?? 0)),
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
