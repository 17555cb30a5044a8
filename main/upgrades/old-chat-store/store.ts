import { closeSync, fsyncSync, openSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { withWholeText } from '@tesselwick/shared/whole-text.ts'
import { inTransaction } from '@tesselwick/workspace/lib/database/workspace-db.ts'
import { TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import SuperJSON, { type SuperJSONResult } from 'superjson'
import { z } from 'zod'

// Earlier builds kept each chat in its own SQLite file, with one table of keys and values. This build reads each such store once.

export const STORE_TABLE_SCHEMA = `CREATE TABLE IF NOT EXISTS sessions (
  key TEXT PRIMARY KEY,
  value TEXT,
  blob BLOB,
  created_at TEXT DEFAULT CURRENT_TIMESTAMP,
  updated_at TEXT DEFAULT CURRENT_TIMESTAMP
)`

type StorageError = InstanceType<typeof TypedError.Storage>
type StoreWrite = { key: string; value: string | number } | { key: string; remove: true }

/** Accesses the rows of one store. All operations are synchronous and never throw. */
export type ChatStore = {
  /** Returns the row's value as the database stores it, or null if there is no such row. */
  getItemRaw: (key: string, signal?: AbortSignal) => Result<unknown, StorageError>
  /** Returns the keys below `base`, or all keys. */
  getKeys: (base?: string, signal?: AbortSignal) => Result<string[], StorageError>
  setItemRaw: (key: string, value: string | number, signal?: AbortSignal) => Result<void, StorageError>
  removeItem: (key: string, signal?: AbortSignal) => Result<void, StorageError>
  /** Writes rows one by one until one fails. Earlier ones stay written. */
  batch: (writes: readonly StoreWrite[], signal?: AbortSignal) => Result<void, StorageError>
  dispose: () => void
}

/** Wraps a database that already has the table. Disposing of the store closes the database. */
export function wrapStorage(database: DatabaseSync): ChatStore {
  const get = database.prepare('SELECT blob FROM sessions WHERE key = ?')
  const all = database.prepare('SELECT key FROM sessions ORDER BY key')
  // The semicolon follows the colon in ASCII, so exactly the keys below the base lie between the two.
  const below = database.prepare("SELECT key FROM sessions WHERE key > ? || ':' AND key < ? || ';' ORDER BY key")
  const set = database.prepare('INSERT INTO sessions (key, blob) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET blob = excluded.blob')
  const remove = database.prepare('DELETE FROM sessions WHERE key = ?')
  const store: ChatStore = {
    getItemRaw: (key, signal) => attempt('Failed to get storage item', signal, () => get.get(key)?.blob ?? null),
    getKeys: (base, signal) =>
      attempt('Failed to get storage keys', signal, () =>
        (base === undefined ? all.all() : below.all(base, base)).map(({ key }) => String(key)),
      ),
    setItemRaw: (key, value, signal) => attempt('Failed to set storage item', signal, () => void set.run(key, value)),
    removeItem: (key, signal) => attempt('Failed to remove storage item', signal, () => void remove.run(key)),
    batch(writes, signal) {
      for (const write of writes) {
        const written = 'remove' in write ? store.removeItem(write.key, signal) : store.setItemRaw(write.key, write.value, signal)
        if (!written.ok) return written
      }
      return ok()
    },
    dispose() {
      if (database.isOpen) database.close()
    },
  }
  return store
}

function attempt<Value>(otherwise: string, signal: AbortSignal | undefined, run: () => Value): Result<Value, StorageError> {
  try {
    signal?.throwIfAborted()
    return ok(run())
  } catch (error) {
    return fail(new TypedError.Storage((error instanceof Error && error.message) || otherwise, { cause: error }))
  }
}

/** Encodes a value for the store: as JSON that also marks dates and members that are undefined. */
export const encodeStoredValue = (value: unknown): string => SuperJSON.stringify(value)

type Parsed = Result<unknown, InstanceType<typeof TypedError.NotFound | typeof TypedError.Parse>>

function parseStoredValue(key: string, raw: unknown): Parsed {
  if (raw === null || raw === undefined || raw === '' || (raw instanceof Uint8Array && !raw.length))
    return fail(new TypedError.NotFound(`Item ${key} not found`))
  const text = Buffer.isBuffer(raw) ? raw.toString() : raw
  if (typeof text !== 'string') return fail(new TypedError.Parse(`Item ${key} is not a string or buffer`))
  try {
    const envelope: unknown = JSON.parse(text)
    // Any other JSON would silently decode to undefined.
    if (typeof envelope !== 'object' || envelope === null || !Object.hasOwn(envelope, 'json')) throw new Error('It holds no value')
    // Earlier builds could cut a text in the middle of a character, which records can't contain.
    return ok(withWholeText(asRecorded(SuperJSON.deserialize<unknown>(envelope as SuperJSONResult, { inPlace: true }))))
  } catch (error) {
    return fail(new TypedError.Parse('Failed to parse JSON', { cause: error }))
  }
}

/** Decodes a row's value without checking it against a schema. Returns nothing if that fails. */
export function decodeStoredValue(raw: unknown): unknown {
  const parsed = parseStoredValue('', raw)
  return parsed.ok ? parsed.value : undefined
}

export function getParsedStorageItem<Schema extends z.ZodType>(
  key: string,
  schema: Schema,
  store: ChatStore,
  signal?: AbortSignal,
): Result<z.output<Schema>, TypedError> {
  const raw = store.getItemRaw(key, signal)
  if (!raw.ok) return raw
  const parsed = parseStoredValue(key, raw.value)
  return parsed.ok ? checked(parsed.value, schema) : parsed
}

export function setParsedStorageItem<Schema extends z.ZodType>(
  key: string,
  value: unknown,
  schema: Schema,
  store: ChatStore,
  signal?: AbortSignal,
): Result<z.output<Schema>, TypedError> {
  const read = checked(value, schema)
  if (!read.ok) return read
  const written = store.setItemRaw(key, encodeStoredValue(read.value), signal)
  return written.ok ? read : written
}

function checked<Schema extends z.ZodType>(value: unknown, schema: Schema): Result<z.output<Schema>, TypedError> {
  const read = schema.safeParse(value)
  return read.success ? ok(read.data) : fail(new TypedError.Parse(z.prettifyError(read.error), { cause: read.error.issues }))
}

/**
 * Writes rows to a store file, either all of them or none. Replaces rows with the same keys, and throws SQLite's errors. `isNew` means that
 * the file is used only once it is complete, so SQLite needn't be able to undo anything.
 */
export function writeStoreRowsSync(file: string, rows: readonly { key: string; value: unknown }[], { isNew = false } = {}): void {
  const database = new DatabaseSync(file)
  try {
    if (isNew) database.exec('PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF')
    database.exec(STORE_TABLE_SCHEMA)
    const insert = database.prepare('INSERT OR REPLACE INTO sessions (key, blob) VALUES (?, ?)')
    inTransaction(database, () => {
      for (const { key, value } of rows) insert.run(key, encodeStoredValue(value))
    })
  } finally {
    database.close()
  }
  if (isNew) flush(file)
}

function flush(file: string) {
  const descriptor = openSync(file, 'r+')
  try {
    fsyncSync(descriptor)
  } finally {
    closeSync(descriptor)
  }
}

type Fields = Record<string, unknown>

/**
 * Replaces values that JSON can't express by ones that records can contain. Otherwise a single one in a tool's result would prevent a whole
 * chat from being converted. Dates and undefined members are handled elsewhere. Changes the given value.
 */
function asRecorded(value: unknown): unknown {
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined
  if (typeof value === 'bigint') return String(value)
  if (typeof value !== 'object' || value === null || value instanceof Date) return value
  if (value instanceof URL || value instanceof RegExp) return String(value)
  if (value instanceof Error) return { name: value.name, message: value.message }
  if (ArrayBuffer.isView(value) || value instanceof Map || value instanceof Set) return asRecorded(Array.from(value as Iterable<unknown>))
  const fields = value as Fields
  for (const key of Object.keys(fields)) {
    const recorded = asRecorded(fields[key])
    if (recorded !== fields[key]) fields[key] = recorded
  }
  return value
}
