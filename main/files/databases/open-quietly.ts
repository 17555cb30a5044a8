import fs from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { pathToFileURL } from 'node:url'

const HEADER_BYTES = 20
const WRITE_VERSION_AT = 18
const READ_VERSION_AT = 19
/** What the two versions say of a database that writes ahead into a log beside it. */
const WITH_LOG = 2
/** A view may ask for any amount of memory. */
const MOST_MEMORY = 1024 ** 3

/**
 * Opens a database to read it, without changing a byte of it or leaving a file beside it, also while another program writes it. What
 * cannot be read so is read from a copy among `copies`.
 */
export function openQuietly({ copies, file }: { copies: string; file: string }): DatabaseSync {
  const isLogged = hasLog(file)
  const log = `${file}-wal`
  if (isLogged && !sizeOf(log)) return open(file, 'immutable=1')
  try {
    // With the log's index as it is: it is neither made nor repaired.
    return open(file, isLogged ? 'mode=ro&readonly_shm=1' : 'mode=ro')
  } catch (error) {
    // A program that ended within a write left a log or a journal, which has to be worked in first.
    if (!sizeOf(log) && !sizeOf(`${file}-journal`)) throw error
    return openCopy(file, copies)
  }
}

function open(file: string, how: string): DatabaseSync {
  const db = new DatabaseSync(`${pathToFileURL(file).href}?${how}`, { readOnly: how !== COPIED, enableForeignKeyConstraints: false })
  try {
    db.exec(`PRAGMA trusted_schema = OFF; PRAGMA hard_heap_limit = ${MOST_MEMORY}`)
    // The file itself is looked at no sooner than now.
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
    // An open file stays readable without its name. Where names can't be taken from open files, the system clears them away.
    try {
      fs.rmSync(folder, { recursive: true, force: true })
    } catch {
      // As said.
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
  return header[WRITE_VERSION_AT] === WITH_LOG || header[READ_VERSION_AT] === WITH_LOG
}

const sizeOf = (file: string): number => fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0
