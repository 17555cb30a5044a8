import { DatabaseSync } from 'node:sqlite'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { DATA_PART_SAMPLES } from '@tesselwick/workspace/lib/session-message/data-parts/samples.fixture.ts'
import SuperJSON from 'superjson'
import { encodeTime } from 'ulid'

// For tests: chats in the format of earlier builds. The rows are written by hand, not with the code that reads them.

export type Rows = Record<string, unknown>

/** Writes a store. A `Raw` value is written unchanged. If the store is left open, its newest rows are only in the log next to it. */
export function writeOldStore(file: string, rows: Rows, { leaveOpen = false } = {}): DatabaseSync {
  const database = new DatabaseSync(file)
  if (leaveOpen) database.exec('PRAGMA journal_mode = WAL; PRAGMA wal_autocheckpoint = 0')
  // One transaction without flushing takes a hundredth of the time.
  database.exec(`PRAGMA synchronous = OFF; BEGIN; CREATE TABLE IF NOT EXISTS sessions (key TEXT PRIMARY KEY, value TEXT, blob BLOB,
    created_at TEXT DEFAULT CURRENT_TIMESTAMP, updated_at TEXT DEFAULT CURRENT_TIMESTAMP)`)
  const insert = database.prepare('INSERT OR REPLACE INTO sessions (key, blob) VALUES (?, ?)')
  for (const [key, value] of Object.entries(rows)) {
    insert.run(key, value instanceof Raw ? value.value : SuperJSON.stringify(value))
  }
  database.exec('COMMIT')
  if (!leaveOpen) database.close()
  return database
}
export class Raw {
  readonly value: string | number | Uint8Array | null
  constructor(value: Raw['value']) {
    this.value = value
  }
}

export const at = (minute: number): Date => new Date(Date.UTC(2026, 0, 5, 9, minute))
export const PICTURE = Buffer.from('not quite a picture').toString('base64')

type Told = { role?: string; parts: object[]; metadata?: object }

/** The rows of one session. The parts of messages are given without their metadata. */
export function sessionRows(session: object, messages: readonly Told[], id: SessionId = StoreId.newSessionId()): Rows {
  const rows: Rows = { [`sessions:${id}`]: { id, createdAt: at(0), updatedAt: at(50), title: 'Plan the trip', ...session } }
  for (const [index, { metadata, parts, role = index % 2 ? 'assistant' : 'user' }] of messages.entries()) {
    // An id contains the time when it was made.
    const message = StoreId.newMessageId().replace(/^msg_.{10}/, `msg_${encodeTime(at(index).getTime())}`)
    rows[`messages:${id}:${message}`] = { id: message, role, metadata: { createdAt: at(index), sessionId: id, ...metadata } }
    for (const part of parts) {
      const partId = StoreId.newPartId()
      const own = { id: partId, messageId: message, sessionId: id, createdAt: at(index) }
      rows[`parts:${id}:${message}:${partId}`] = { ...part, metadata: { ...own, ...('metadata' in part && (part.metadata as object)) } }
    }
  }
  return rows
}

const done = { state: 'output-available', toolCallId: 'call' }
/**
 * Every kind of part, with values from real chats: dates, fields without a value, a picture, half a character, and notes of other builds.
 */
export const EVERY_PART: object[] = [
  { type: 'step-start' },
  { type: 'reasoning', text: 'Hm', state: 'done', providerMetadata: { anthropic: { signature: 'x' } } },
  { type: 'text', text: 'Half of an emoji: \ud83d', state: 'done' },
  { type: 'source-url', sourceId: 's', url: 'https://a.example', title: undefined },
  { type: 'source-document', sourceId: 's', mediaType: 'application/pdf', title: 'A', filename: 'a.pdf' },
  { type: 'file', mediaType: 'image/png', url: 'data:,', filename: 'a.png' },
  {
    type: 'tool-bash',
    ...done,
    input: { command: 'ls', cwd: undefined },
    output: { changedAt: at(3), rows: [undefined, 1], mean: Number.NaN, counts: new Map([['a', 1n]]), bytes: new Uint8Array([1, 2]) },
    metadata: { queuedAt: at(1), startedAt: at(2), endedAt: at(3) },
  },
  { type: 'tool-readImage', ...done, input: {}, output: { images: [{ base64Data: PICTURE, mimeType: 'image/png' }] } },
  { type: 'tool-bash', toolCallId: 'bad', state: 'output-error', errorText: 'No', rawInput: '{"com' },
  { type: 'data-attachments', data: { files: [], folders: [{ path: '/home/sam/Docs', name: 'Docs' }] } },
  { type: 'data-noteOfAnEarlierBuild', data: { kept: 'as it was' } },
  ...Object.entries(DATA_PART_SAMPLES).map(([name, data]) => ({ type: `data-${name}`, data })),
]
