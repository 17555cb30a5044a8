import { isDeepStrictEqual } from 'node:util'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'
import { DeviceIdSchema, type DeviceId } from '../ids/device-id.ts'
import { DateSchema } from '../session-message/date.ts'

const common = { at: DateSchema, device: DeviceIdSchema, key: z.string(), seq: z.int().nonnegative() }

/** A line of a synced file: sets or deletes a key. */
const SyncedLineSchema = z.discriminatedUnion('t', [
  z.object({
    t: z.literal('set'),
    ...common,
    value: z.json(),
    /** The fields of the value that this line changed. The others are only there for earlier versions. Without this, the whole value counts. */
    changed: z.array(z.string()).optional().catch(undefined),
    /** With `changed`: the last line about the key that the writer had read from each device. */
    seen: z.record(z.string(), z.int().nonnegative()).optional().catch(undefined),
  }),
  z.object({ t: z.literal('del'), ...common }),
])
type Line = z.infer<typeof SyncedLineSchema>
export type SyncedLine = Omit<Extract<Line, { t: 'set' }>, 'seq'> | Omit<Extract<Line, { t: 'del' }>, 'seq'>

/** The number of a line for each device. */
export type SeenLines = Readonly<Record<string, number>>

/**
 * A change to a synced store. For imported data, `at` is the time at which the change was originally made, in milliseconds. With `changed`,
 * only these fields of the value are changed, so that what other computers write to the others stays.
 */
export type SyncedOp =
  | { t: 'set'; key: string; value: unknown; at?: number; changed?: readonly string[] }
  | { t: 'del'; key: string; at?: number }

/**
 * The lines to write for these changes. Changes that have no effect are left out. A new change counts as newer than every line that this
 * device has read, even if other computers' clocks are ahead.
 */
export function recordsFor(
  ops: readonly SyncedOp[],
  {
    newest,
    seen,
    device,
    now,
    equal,
  }: {
    newest: (key: string) => SyncedLine | undefined
    seen: (key: string) => SeenLines
    device: DeviceId
    /** In milliseconds. */
    now: number
    equal: (one: unknown, other: unknown) => boolean
  },
): SyncedLine[] {
  const made = new Map<string, SyncedLine>()
  const lines: SyncedLine[] = []
  for (const op of ops) {
    const current = made.get(op.key) ?? newest(op.key)
    const set = op.t === 'set' ? setOn(current, op) : undefined
    if (set ? current?.t === 'set' && equal(current.value, set.value) : current?.t !== 'set') continue
    const since = current ? current.at.getTime() + 1 : 0
    if (op.at !== undefined && op.at < since) continue
    const common = { at: new Date(op.at ?? Math.max(now, since)), device, key: op.key }
    const line = (set ? { t: 'set', ...common, ...set, ...(set.changed && { seen: seen(op.key) }) } : { t: 'del', ...common }) as SyncedLine
    made.set(op.key, line)
    lines.push(line)
  }
  return lines
}

/** The value to write, on top of what has arrived since the change was computed. */
function setOn(current: SyncedLine | undefined, { changed, value }: Extract<SyncedOp, { t: 'set' }>) {
  if (!changed || !isRecord(value)) return { value }
  const before = current?.t === 'set' && isRecord(current.value) ? current.value : undefined
  return { value: before ? withFields(before, value, changed) : value, changed }
}

/** Names the fields that a change concerns, so that it doesn't undo what another computer writes to the others. */
export function withChangedFields(op: SyncedOp, before: unknown): SyncedOp {
  if (op.t === 'del' || !isRecord(op.value)) return op
  const [now, then] = [op.value, isRecord(before) ? before : {}]
  const fields = new Set([...Object.keys(then), ...Object.keys(now)])
  return { ...op, changed: Array.from(fields).filter((field) => !isDeepStrictEqual(then[field], now[field])) }
}

export type Fields = Readonly<Record<string, unknown>>

/** The value with these fields as they are in another one. Fields that the other one lacks are removed. */
export function withFields(value: Fields, other: Fields, fields: readonly string[]): Fields {
  const all = new Map(Object.entries(value))
  for (const field of fields) {
    if (Object.hasOwn(other, field)) all.set(field, other[field])
    else all.delete(field)
  }
  return Object.fromEntries(all)
}

/** Parses a line of a synced file. Undefined if it is damaged or comes from another build. */
export function readSyncedLine(text: string): Line | undefined {
  return SyncedLineSchema.safeParse(jsonOf(text)).data
}

/**
 * The text to append to a device's own file in order to add these lines. Throws if one of them couldn't be read back, before anything is
 * written.
 */
export function textToAppend(file: Uint8Array, lines: readonly SyncedLine[]): string {
  const held = Buffer.from(file.buffer, file.byteOffset, file.byteLength)
  let seq = lastSeqIn(held) + 1
  let text = held.length > 0 && held.at(-1) !== LINE_FEED ? '\n' : ''
  for (const line of lines) {
    const written = JSON.stringify({ ...line, seq: seq++ })
    const read = readSyncedLine(written)
    if (!read) throw new Error(`The change of ${JSON.stringify(line.key)} would not read back from its file`)
    text += `${written}\n`
  }
  return text
}

export const LINE_FEED = 10

function lastSeqIn(file: Buffer) {
  // Include a last line that only lacks its line feed, because the next append completes it.
  let end = file.length
  while (end > 0) {
    const start = file.lastIndexOf(LINE_FEED, end - 1) + 1
    const line = readSyncedLine(file.toString('utf8', start, end))
    if (line) return line.seq
    end = start - 1
  }
  return -1
}
