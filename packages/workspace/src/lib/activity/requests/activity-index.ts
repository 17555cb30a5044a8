import { stat } from 'node:fs/promises'
import type { DatabaseSync } from 'node:sqlite'
import { setImmediate } from 'node:timers/promises'
import { inTransaction, leaveIfDamaged, versionMatches, workspaceTables } from '../../database/workspace-db.ts'
import { readLinesFrom } from '../../files/whole-lines.ts'
import { host } from '../../host.ts'
import { rowOf, type ActivityRow } from './activity-row.ts'
import type { MonthFile } from './month-files.ts'

// An index of the requests of all computers. The month files are the source: everything in here can be read from them again.

/** Maps each field to its column. Rows are written in this order. */
export const COLUMNS = {
  id: 'id',
  startedAt: 'started_at',
  durationMs: 'duration_ms',
  status: 'status',
  error: 'error',
  finishReason: 'finish_reason',
  kind: 'kind',
  purpose: 'purpose',
  sessionId: 'session_id',
  chatId: 'chat_id',
  surface: 'surface',
  connectionType: 'connection_type',
  connectionName: 'connection_name',
  modelRequested: 'model_requested',
  modelServed: 'model_served',
  responseId: 'response_id',
  inputTokens: 'input_tokens',
  cacheReadTokens: 'cache_read_tokens',
  cacheWriteTokens: 'cache_write_tokens',
  outputTokens: 'output_tokens',
  reasoningTokens: 'reasoning_tokens',
  totalTokens: 'total_tokens',
  device: 'device',
  imageQuality: 'image_quality',
} as const satisfies Record<keyof ActivityRow, string>

const KEYS = Object.keys(COLUMNS) as (keyof ActivityRow)[]
const INSERT_ROW = `INSERT OR IGNORE INTO activity (${Object.values(COLUMNS).join(', ')}) VALUES (${KEYS.map(() => '?').join(', ')})`
export const SELECT_ROW = KEYS.map((key) => `${COLUMNS[key]} AS ${key}`).join(', ')

const ACTIVITY_VERSION = 1

function makeActivityTable(database: DatabaseSync): void {
  inTransaction(database, () => {
    if (!versionMatches(database, 'activity', ACTIVITY_VERSION)) {
      database.exec('DROP TABLE IF EXISTS activity; DROP TABLE IF EXISTS activity_files;')
    }
    database.exec(`
      CREATE TABLE IF NOT EXISTS activity (
        id TEXT PRIMARY KEY,
        started_at INTEGER NOT NULL,
        duration_ms INTEGER,
        status TEXT NOT NULL,
        error TEXT,
        finish_reason TEXT,
        kind TEXT NOT NULL,
        purpose TEXT NOT NULL,
        session_id TEXT,
        chat_id TEXT,
        surface TEXT,
        connection_type TEXT,
        connection_name TEXT,
        model_requested TEXT,
        model_served TEXT,
        response_id TEXT,
        input_tokens INTEGER,
        cache_read_tokens INTEGER,
        cache_write_tokens INTEGER,
        output_tokens INTEGER,
        reasoning_tokens INTEGER,
        total_tokens INTEGER,
        device TEXT,
        image_quality TEXT
      ) STRICT;
      CREATE TABLE IF NOT EXISTS activity_files (
        path TEXT PRIMARY KEY,
        size INTEGER NOT NULL,
        mtime_ms REAL NOT NULL,
        read_to INTEGER NOT NULL,
        last_line TEXT NOT NULL
      ) STRICT;
      CREATE INDEX IF NOT EXISTS activity_started ON activity (started_at, id);
      CREATE INDEX IF NOT EXISTS activity_kind ON activity (kind, started_at);
      CREATE INDEX IF NOT EXISTS activity_purpose ON activity (purpose, started_at);
      CREATE INDEX IF NOT EXISTS activity_connection ON activity (connection_type, started_at);
      CREATE INDEX IF NOT EXISTS activity_chat ON activity (chat_id, started_at);
    `)
  })
}

/** The index of the open workspace, or undefined if there is no database. */
export const openStore = workspaceTables((database) => {
  makeActivityTable(database)
  return database
})

export function insertRow(database: DatabaseSync, row: ActivityRow): void {
  database.prepare(INSERT_ROW).run(...KEYS.map((key) => row[key]))
}

export function report(error: unknown): void {
  if (!leaveIfDamaged(error)) host.captureException(new Error('The log of requests to models failed', { cause: error }))
}

type ReadFile = { path: string; size: number; mtimeMs: number; readTo: number; lastLine: string }

/** Adds to the index what was written to these files since they were last read. Files that haven't changed aren't read. */
export async function catchUpActivity(database: DatabaseSync, months: readonly MonthFile[]): Promise<void> {
  const known = database.prepare(
    'SELECT path, size, mtime_ms AS mtimeMs, read_to AS readTo, last_line AS lastLine FROM activity_files WHERE path = ?',
  )
  for (const month of months) {
    const found = await stat(month.file).catch(() => undefined)
    const before = known.get(month.file) as ReadFile | undefined
    if (!found || (before?.size === found.size && before.mtimeMs === found.mtimeMs)) continue
    const forgotten = forgetting.times
    const read = await readOn(month, found.size, before).catch(() => undefined)
    if (read)
      await keep(
        database,
        month,
        { ...read, mtimeMs: found.mtimeMs, path: month.file, size: found.size },
        () => forgetting.times === forgotten,
      )
  }
}

/** Counts how often requests were removed from their files. Lines that were read before a removal must not return to the index. */
export const forgetting = { times: 0 }

/**
 * Reads on after the last line that was read before. Another computer may have cleared its file and written new lines since then. If that
 * last line is no longer in its place, the file is read from the start.
 */
async function readOn({ file }: MonthFile, size: number, before: ReadFile | undefined) {
  if (before?.lastLine && size >= before.readTo) {
    const { end, lines } = await readLinesFrom(file, before.readTo - Buffer.byteLength(before.lastLine) - 1)
    if (lines[0] === before.lastLine) return { lines: lines.slice(1), readTo: end, lastLine: lines.at(-1) ?? '' }
  }
  const { end, lines } = await readLinesFrom(file, 0)
  return { lines, readTo: end, lastLine: lines.at(-1) ?? '' }
}

/** How many rows to insert before other work gets a turn, so that a long month doesn't block the thread. */
const ROWS_AT_ONCE = 500

async function keep(
  database: DatabaseSync,
  { device }: MonthFile,
  { lines, ...file }: ReadFile & { lines: string[] },
  isStillSo: () => boolean,
): Promise<void> {
  const insert = (from: number) => {
    const statement = database.prepare(INSERT_ROW)
    for (const line of lines.slice(from, from + ROWS_AT_ONCE)) {
      const row = rowOf(line, device)
      if (row) statement.run(...KEYS.map((key) => row[key]))
    }
  }
  try {
    for (let from = 0; isStillSo() && from < lines.length; from += ROWS_AT_ONCE) {
      inTransaction(database, () => insert(from))
      if (from + ROWS_AT_ONCE < lines.length) await setImmediate()
    }
    if (!isStillSo()) return
    database
      .prepare('INSERT OR REPLACE INTO activity_files (path, size, mtime_ms, read_to, last_line) VALUES (?, ?, ?, ?, ?)')
      .run(file.path, file.size, file.mtimeMs, file.readTo, file.lastLine)
  } catch (error) {
    report(error)
  }
}
