import type { SQLOutputValue } from 'node:sqlite'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { openQuietly } from './open-quietly.ts'

const MAX_ROWS = 100_000
/** With long texts, reading stops earlier. */
const MAX_CHARS = 100_000_000
const ROWS_A_PART = 1000
const CHARS_A_PART = 1_000_000

export type DatabaseTable = { name: string; type: 'table' | 'view' }
/** A value as text. Bytes are given as their number, and NULL as null. */
export type DatabaseValue = string | number | null
export type DatabasePart = { columns: { name: string; type: string }[] } | { rows: DatabaseValue[][] }

/**
 * `copies` is the folder for databases that have to be repaired before they can be read. `isLocking` says that other programs can't write
 * to the file while it is being read.
 */
export type AskedFile = { copies: string; file: string; isLocking?: boolean }
type Asked = AskedFile & { table: string }

/** Each job opens the database itself, so that none stays open. A job that never finishes ends with its process. */
export const DATABASE_JOBS = {
  async tables(asked: AskedFile): Promise<DatabaseTable[]> {
    using db = openQuietly(asked)
    const found = db.prepare(
      `SELECT name, type FROM sqlite_schema WHERE type IN ('table', 'view') AND substr(name, 1, 7) <> 'sqlite_' ORDER BY type, name`,
    )
    return found.all().map(({ name, type }) => ({ name: String(name ?? ''), type: type === 'view' ? 'view' : 'table' }))
  },

  /** Sends the columns and then the rows. Returns whether there may be more rows. */
  async rows({ isLocking = false, table, ...asked }: Asked, tell: (part: DatabasePart) => void = () => {}): Promise<boolean> {
    using db = openQuietly(asked)
    const statement = db.prepare(`SELECT * FROM ${quoteIdentifier(table)} LIMIT ${MAX_ROWS}`)
    statement.setReturnArrays(true)
    statement.setReadBigInts(true)
    tell({ columns: statement.columns().map(({ name, type }) => ({ name, type: type ?? '' })) })
    let [count, all, chars] = [0, 0, 0]
    let rows: DatabaseValue[][] = []
    for (const values of statement.iterate() as Iterable<unknown>) {
      const row = (values as unknown as SQLOutputValue[]).map(textOf)
      rows.push(row)
      count++
      for (const value of row) if (typeof value === 'string') chars += value.length
      if (rows.length === ROWS_A_PART || chars >= CHARS_A_PART) {
        tell({ rows })
        // Parts are sent only when this process is idle.
        if (!isLocking) await nextTurn()
        all += chars
        rows = []
        chars = 0
      }
      if (all >= MAX_CHARS) return true
    }
    if (rows.length) tell({ rows })
    return count === MAX_ROWS
  },

  async count({ table, ...asked }: Asked): Promise<number> {
    using db = openQuietly(asked)
    return Number(db.prepare(`SELECT count(*) AS count FROM ${quoteIdentifier(table)}`).get()?.count)
  },
}

const textOf = (value: SQLOutputValue): DatabaseValue =>
  value === null ? null : value instanceof Uint8Array ? value.length : String(value)

/** Quotes any name for use in a statement. */
const quoteIdentifier = (name: string): string => `"${name.replaceAll('"', '""')}"`
