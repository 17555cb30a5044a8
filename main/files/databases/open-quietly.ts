import fs from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { pathToFileURL } from 'node:url'
import { HEADER_BYTES, readHeader } from './database-header.ts'

/** A view may ask for any amount of memory. */
const MOST_MEMORY = 1024 ** 3
/** Another program may be writing. */
const WRITERS_WAIT_MS = 5000

/**
 * Opens a database read-only, without changing a byte or leaving a file beside it, even while another program writes to it. If that isn't
 * possible, reads a copy made in `copies`.
 */
export function openQuietly({ copies, file }: { copies: string; file: string }): DatabaseSync {
  const isLogged = hasLog(file)
  const hasBeside = (...ends: string[]) => ends.some((end) => sizeOf(file + end))
  // If no program has it open, SQLite would leave an empty log.
  const isAlone = () => isLogged && !hasBeside('-wal', '-shm')
  if (isAlone()) return open(file, 'immutable=1')
  try {
    // Uses the log's index as it is, without creating or repairing it.
    return open(file, isLogged ? 'mode=ro&readonly_shm=1' : 'mode=ro')
  } catch (error) {
    // The last program has just closed it.
    if (isAlone()) return open(file, 'immutable=1')
    // A program that ended during a write left a log or a journal behind, which has to be applied first.
    if (!hasBeside('-wal', '-shm', '-journal')) throw error
    return openCopy(file, copies)
  }
}

function open(file: string, how: string): DatabaseSync {
  const db = new DatabaseSync(`${pathToFileURL(file).href}?${how}`, {
    readOnly: how !== COPIED,
    enableForeignKeyConstraints: false,
    timeout: WRITERS_WAIT_MS,
  })
  try {
    db.exec(`PRAGMA trusted_schema = OFF; PRAGMA hard_heap_limit = ${MOST_MEMORY}`)
    // SQLite reads the file only now.
    db.prepare('SELECT count(*) FROM sqlite_schema').get()
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

const COPIED = 'mode=rw'

function openCopy(file: string, copies: string): DatabaseSync {
  const folder = fs.mkdtempSync(path.join(copies, 'database-'))
  try {
    const copy = path.join(folder, 'copy.db')
    for (const part of ['', '-wal', '-journal'])
      if (sizeOf(file + part)) fs.copyFileSync(file + part, copy + part, fs.constants.COPYFILE_FICLONE)
    return open(copy, COPIED)
  } finally {
    // An open file stays readable after its name is removed. Where the system can't remove the name of an open file, it clears the copy
    // later.
    try {
      fs.rmSync(folder, { recursive: true, force: true })
    } catch {
      // The system clears it later.
    }
  }
}

function hasLog(file: string): boolean {
  const header = Buffer.alloc(HEADER_BYTES)
  const opened = fs.openSync(file, 'r')
  try {
    fs.readSync(opened, header, 0, HEADER_BYTES, 0)
  } finally {
    fs.closeSync(opened)
  }
  return readHeader(header).hasLog
}

const sizeOf = (file: string): number => fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0
