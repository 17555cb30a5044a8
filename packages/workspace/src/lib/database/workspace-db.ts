import { closeSync, mkdirSync, openSync, readSync, renameSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { codeOf, READ_FLAGS } from '../files/own-file.ts'
import { host } from '../host.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../workspace-config.ts'

/**
 * Opens this computer's database for a workspace. Everything in it can be rebuilt from the workspace, so a file that SQLite can't read is
 * moved aside and replaced by a new one.
 */
export function openWorkspaceDb(file: string): { database: DatabaseSync; movedAside?: string } {
  mkdirSync(path.dirname(file), { recursive: true })
  // Check before opening, because SQLite would delete the log beside a file that isn't a database.
  const movedAside = beginsUnlikeDatabase(file) ? moveAside(file) : undefined
  try {
    return { database: connect(file), ...(movedAside && { movedAside }) }
  } catch (error) {
    if (!isNoDatabase(error)) throw error
    const moved = moveAside(file)
    return { database: connect(file), movedAside: moved }
  }
}

const BEGINNING = 'SQLite format 3\0'

function beginsUnlikeDatabase(file: string) {
  try {
    const descriptor = openSync(file, READ_FLAGS)
    try {
      const bytes = Buffer.alloc(BEGINNING.length)
      const length = readSync(descriptor, bytes)
      return length > 0 && bytes.toString('latin1', 0, length) !== BEGINNING
    } finally {
      closeSync(descriptor)
    }
  } catch {
    // The file is missing or can't be read. Opening it will say which.
    return false
  }
}

/** How long to wait while another process of the app is writing. Its transactions take a few milliseconds. */
const LOCK_WAIT_MS = 250

function connect(file: string) {
  const database = new DatabaseSync(file, { timeout: LOCK_WAIT_MS })
  try {
    database.exec(`
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = NORMAL;
      CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT;
    `)
    return database
  } catch (error) {
    database.close()
    throw error
  }
}

const CORRUPT = 11
const NOT_A_DATABASE = 26

function isNoDatabase(error: unknown) {
  if (!(error instanceof Error && 'errcode' in error && typeof error.errcode === 'number')) return false
  // The low byte is the kind of the failure, the rest its detail.
  const kind = error.errcode & 0xff
  return kind === CORRUPT || kind === NOT_A_DATABASE
}

function moveAside(file: string): string {
  const aside = `${file}.unreadable-${Date.now()}`
  for (const ending of ['', '-wal', '-shm']) {
    try {
      renameSync(file + ending, aside + ending)
    } catch (error) {
      if (codeOf(error) !== 'ENOENT') throw error
    }
  }
  return aside
}

let open: { database: DatabaseSync; file: string } | undefined
let failedFile: string | undefined

/** The open workspace's database, opened on first use. Undefined if the workspace has none or it can't be opened. */
export function workspaceDb(): DatabaseSync | undefined {
  const file = hasWorkspaceConfig() ? getWorkspaceConfig().workspaceDbFile : undefined
  if (file === undefined) return undefined
  if (open && open.file !== file) closeWorkspaceDb()
  if (open) return open.database
  if (failedFile === file) return undefined
  try {
    const { database, movedAside } = openWorkspaceDb(file)
    open = { database, file }
    if (movedAside) reportMovedAside(movedAside)
    return database
  } catch (error) {
    failedFile = file
    host.captureException(new Error("The workspace's database could not be opened", { cause: error }))
    return undefined
  }
}

/**
 * The last file that turned out to be damaged while in use. If its replacement is damaged too, the disk is at fault, and no database is
 * used.
 */
let damagedFile: string | undefined

/**
 * Call this with any error from a query, because damage may only show long after the file was opened. If the database is damaged, the next
 * use creates a new one, and every module creates its tables again.
 */
export function leaveIfDamaged(error: unknown): boolean {
  if (!open || !isNoDatabase(error)) return false
  const { file } = open
  closeWorkspaceDb()
  try {
    if (damagedFile === file) failedFile = file
    damagedFile = file
    reportMovedAside(moveAside(file))
  } catch (failure) {
    failedFile = file
    host.captureException(new Error("The workspace's damaged database could not be moved aside", { cause: failure }))
  }
  return true
}

const reportMovedAside = (movedAside: string) =>
  host.captureException(new Error('Moved aside a workspace.db SQLite could not read'), { movedAside })

export function closeWorkspaceDb(): void {
  open?.database.close()
  open = undefined
}

/**
 * Declares a module's tables. `setUp` creates them and returns whatever the module needs to use them, such as prepared statements. It runs
 * once per opened database. If it fails, the module has to do without.
 */
export function workspaceTables<Handle>(setUp: (database: DatabaseSync) => Handle): () => Handle | undefined {
  let made: { database: DatabaseSync; handle?: Handle } | undefined
  return () => {
    const database = workspaceDb()
    if (!database) return undefined
    if (made?.database === database) return made.handle
    made = { database }
    try {
      made.handle = setUp(database)
    } catch (error) {
      if (!leaveIfDamaged(error)) host.captureException(new Error("Tables in the workspace's database could not be made", { cause: error }))
    }
    return made.handle
  }
}

export function inTransaction(database: DatabaseSync, change: () => void): void {
  // Takes the lock at once. A change that begins by reading would otherwise fail without waiting if somebody else writes meanwhile.
  database.exec('BEGIN IMMEDIATE')
  try {
    change()
    database.exec('COMMIT')
  } catch (error) {
    // Some errors have already ended the transaction.
    if (database.isTransaction) database.exec('ROLLBACK')
    throw error
  }
}

/**
 * Whether a module's tables were created by this version. If not, this records the new version, and the caller must recreate the tables in
 * the same transaction.
 */
export function versionMatches(database: DatabaseSync, name: string, version: number | string): boolean {
  const wanted = String(version)
  const row = database.prepare('SELECT value FROM meta WHERE key = ?').get(name)
  if (row?.value === wanted) return true
  database.prepare('INSERT INTO meta (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value').run(name, wanted)
  return false
}
