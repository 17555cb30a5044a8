import { constants, copyFileSync, lstatSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { pathToFileURL } from 'node:url'
import { entryExists } from '../../entries.ts'
import { DB_FILE_SUFFIXES } from '../../old-names.ts'
import type { UpgradeReport } from '../../report.ts'
import type { Mover } from '../moving.ts'

// A store is a database file together with SQLite's files beside it, which may hold the newest rows. So all of them are moved together, and
// the database last. If a launch is interrupted, the next one still finds the database and moves the rest.

const filesOf = (store: string) => DB_FILE_SUFFIXES.toReversed().map((suffix) => ({ file: store + suffix, suffix }))

/** Renames or moves a store. If one of its new file names is taken, throws before anything is moved. */
export function moveStore(from: string, to: string, { move }: Mover): void {
  const files = filesOf(from).filter(({ file }) => entryExists(file))
  const taken = files.map(({ suffix }) => to + suffix).find(entryExists)
  if (taken !== undefined) throw new Error(`${taken} is already there`)
  for (const { file, suffix } of files) move(file, to + suffix)
}

/** Sets a store aside under its own name or a numbered one, so that its files never end up beside another store's. */
export function setStoreAside(store: string, folder: string, mover: Mover): string {
  const { ext, name } = path.parse(store)
  const present = filesOf(store).filter(({ file }) => entryExists(file))
  for (let number = 1; ; number++) {
    const to = path.join(folder, number === 1 ? name + ext : `${name} ${number}${ext}`)
    // The database's own name must be free too. Files without a database were moved by an interrupted launch.
    if (entryExists(to) || present.some(({ suffix }) => entryExists(to + suffix))) continue
    moveStore(store, to, mover)
    return to
  }
}

/** Whether a store contains sessions. Doesn't write anything beside it. */
export function storeHolds(store: string): 'sessions' | 'nothing' | 'unknown' {
  try {
    const hasLog = ['-wal', '-journal'].some((suffix) => lstatSync(store + suffix, { throwIfNoEntry: false })?.size)
    return hasLog ? holdsInCopy(store) : holdsIn(store)
  } catch {
    // The contents are unknown, so the store is neither replaced nor used to replace another.
    return 'unknown'
  }
}

function holdsIn(file: string) {
  const place = pathToFileURL(file)
  place.searchParams.set('immutable', '1')
  return look(new DatabaseSync(place, { readOnly: true }))
}

/** Reads a copy, because the newest rows are in the log and SQLite writes files while it reads them. */
function holdsInCopy(store: string) {
  const folder = mkdtempSync(path.join(tmpdir(), 'tesselwick-store-'))
  try {
    const copy = path.join(folder, 'store.db')
    for (const { file, suffix } of filesOf(store)) {
      if (suffix !== '-shm' && entryExists(file)) copyFileSync(file, copy + suffix, constants.COPYFILE_FICLONE)
    }
    return look(new DatabaseSync(copy))
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

function look(database: DatabaseSync) {
  try {
    database.exec('PRAGMA trusted_schema = OFF')
    const hasTable = database.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = 'sessions'").get()
    const session = hasTable && database.prepare("SELECT 1 FROM sessions WHERE key > 'sessions:' AND key < 'sessions;' LIMIT 1").get()
    return session ? 'sessions' : 'nothing'
  } finally {
    database.close()
  }
}

/**
 * If the first store is empty and the second has sessions, sets the first aside so that the second can take its name, under which it will
 * be read. Returns whether the name is free.
 */
export function freeStoreName(store: string, other: string, folder: string, mover: Mover, report: UpgradeReport): boolean {
  if (storeHolds(store) !== 'nothing' || storeHolds(other) !== 'sessions') return false
  const aside = setStoreAside(store, folder, mover)
  report.done.push(`set aside ${store}, which held no conversation, in ${aside}`)
  return true
}
