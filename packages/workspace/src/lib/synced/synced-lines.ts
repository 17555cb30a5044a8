import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'
import { DeviceIdSchema, type DeviceId } from '../ids/device-id.ts'
import { DateSchema } from '../session-message/date.ts'

const common = { at: DateSchema, device: DeviceIdSchema, key: z.string(), seq: z.int().nonnegative() }

/** A line of a synced file: a key given a value, or taken away. */
const SyncedLineSchema = z.discriminatedUnion('t', [
  z.object({ t: z.literal('set'), ...common, value: z.json() }),
  z.object({ t: z.literal('del'), ...common }),
])
type Line = z.infer<typeof SyncedLineSchema>
export type SyncedLine = Omit<Extract<Line, { t: 'set' }>, 'seq'> | Omit<Extract<Line, { t: 'del' }>, 'seq'>

/** What a store asks for. An `at` in milliseconds makes the change count as made then, for what is imported. */
export type SyncedOp = { t: 'set'; key: string; value: unknown; at?: number } | { t: 'del'; key: string; at?: number }

/**
 * The lines that make the ops so; an op that would change nothing needs none. A change made now
 * counts as newer than every line this device has read, whatever the other computers' clocks say.
 */
export function recordsFor(
  ops: readonly SyncedOp[],
  {
    newest,
    device,
    now,
    equal,
  }: {
    newest: (key: string) => SyncedLine | undefined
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
    if (op.t === 'set' ? current?.t === 'set' && equal(current.value, op.value) : current?.t !== 'set') continue
    const since = current ? current.at.getTime() + 1 : 0
    if (op.at !== undefined && op.at < since) continue
    const common = { at: new Date(op.at ?? Math.max(now, since)), device, key: op.key }
    const line = op.t === 'set' ? ({ t: 'set', ...common, value: op.value } as SyncedLine) : ({ t: 'del', ...common } as SyncedLine)
    made.set(op.key, line)
    lines.push(line)
  }
  return lines
}

/** The line as it stands in a file, or nothing for one of another build or one that is damaged. */
export function readSyncedLine(text: string): Line | undefined {
  // Not JSON: the rest of a write that was cut short, say.
  return SyncedLineSchema.safeParse(jsonOf(text)).data
}

/**
 * What to append to a device's own file so that it holds the lines too. Throws when one of them
 * would not read back, before anything is written.
 */
export function appendedTo(file: Uint8Array, lines: readonly SyncedLine[]): string {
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
  // A last line that lacks only its line feed counts: what is appended next ends it.
  let end = file.length
  while (end > 0) {
    const start = file.lastIndexOf(LINE_FEED, end - 1) + 1
    const line = readSyncedLine(file.toString('utf8', start, end))
    if (line) return line.seq
    end = start - 1
  }
  return -1
}
