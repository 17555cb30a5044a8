import { alarms, type AlarmGate } from '@tesselwick/shared/alarm-gate.ts'
import { counted } from '@tesselwick/shared/counted.ts'
import { host } from '../../host.ts'

/** What caused rows to be read again, as worded in a warning. */
const CAUSE = {
  apps: 'a change of the apps',
  asked: 'requests that wait for their row',
  changed: 'changes of chats',
  held: 'changes of chats at work',
  unreadable: 'chats that could not be read before',
} as const
export type Cause = keyof typeof CAUSE

const BUCKETS = 12
const BUCKET_MS = 5_000
/** Above these limits, the log gets a warning. */
const FIRST_READ_MS = 10_000
const BURST_ROWS = 200
const BURST_MS = 500
const MINUTE_ROWS = 3_000

type Burst = { cause: Cause; fresh: number; listed: number; ms: number; read: number }

/**
 * Warns if the list keeps reading chats again and again. This costs time but sends nothing to windows, so no other warning would notice it.
 */
export function chatListRereads(now: () => number = () => performance.now(), gate: AlarmGate = alarms) {
  const buckets = Array.from({ length: BUCKETS }, () => ({ rows: 0, reads: 0 }))
  let slot = slotOf(now())
  const raise = (key: string, line: () => string) => gate.raise(`chat-list.${key}`, line, (text) => host.logger.warn(text))

  function count(read: number) {
    const current = slotOf(now())
    for (let passed = 1; passed <= Math.min(current - slot, BUCKETS); passed++)
      Object.assign(bucketAt(slot + passed), { rows: 0, reads: 0 })
    slot = Math.max(slot, current)
    const bucket = bucketAt(slot)
    bucket.rows += read
    bucket.reads++
    return buckets.reduce((sum, { reads, rows }) => ({ rows: sum.rows + rows, reads: sum.reads + reads }))
  }
  const bucketAt = (index: number) => buckets[index % BUCKETS]

  return {
    /** Reports the first reading of all rows. */
    first({ ms, read }: Pick<Burst, 'ms' | 'read'>) {
      if (ms > FIRST_READ_MS) raise('first-read', () => `Chat list: first read of ${counted(read, 'row')} took ${Math.round(ms)} ms`)
    },
    burst({ cause, fresh, listed, ms, read }: Burst) {
      if (!read) return
      const minute = count(read)
      const inMinute = `${counted(minute.rows, 'row')} in ${counted(minute.reads, 'read')}`
      if (read > BURST_ROWS || ms > BURST_MS) {
        const took = `read ${counted(read, 'row')} again in ${Math.round(ms)} ms for ${CAUSE[cause]}`
        raise(`burst.${cause}`, () => `Chat list: ${took} (${fresh} new to the list; ${inMinute} in the last minute; ${listed} listed)`)
      }
      if (minute.rows > MINUTE_ROWS) {
        const again = `read ${counted(minute.rows, 'row')} again in ${counted(minute.reads, 'read')} within a minute`
        raise('minute', () => `Chat list: ${again} (${listed} listed; the last for ${CAUSE[cause]})`)
      }
    },
  }
}

const slotOf = (ms: number) => Math.floor(ms / BUCKET_MS)
