import { constants, copyFileSync, lstatSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { pathToFileURL } from 'node:url'
import { entryExists } from '../../entries.ts'
import { DB_FILE_SUFFIXES } from '../../old-names.ts'
import type { UpgradeReport } from '../../report.ts'
import type { Mover } from '../moving.ts'

// A store is a database file and what SQLite keeps beside it: the newest rows may be there alone. So all of it goes together, and the
// database last: until then a launch that was cut short finds it, and brings the rest after.

const filesOf = (store: string) => DB_FILE_SUFFIXES.toReversed().map((suffix) => ({ file: store + suffix, suffix }))

/** Gives a store another name or place. Throws, before anything moved, where one of its files has its name taken. */
export function moveStore(from: string, to: string, { move }: Mover): void {
  const files = filesOf(from).filter(({ file }) => entryExists(file))
  const taken = files.map(({ suffix }) => to + suffix).find(entryExists)
  if (taken !== undefined) throw new Error(`${taken} is already there`)
  for (const { file, suffix } of files) move(file, to + suffix)
}

/** Moves a store out of the way, under its own name or a numbered one: none may come beside another's files. */
export function setStoreAside(store: string, folder: string, mover: Mover): string {
  const { ext, name } = path.parse(store)
  const present = filesOf(store).filter(({ file }) => entryExists(file))
  for (let number = 1; ; number++) {
    const to = path.join(folder, number === 1 ? name + ext : `${name} ${number}${ext}`)
    // The database's own name counts too: what lies without it was brought by a launch that was cut short.
    if (entryExists(to) || present.some(({ suffix }) => entryExists(to + suffix))) continue
    moveStore(store, to, mover)
    return to
  }
}

/** Whether a store holds sessions. Nothing is written beside it. */
export function storeHolds(store: string): 'sessions' | 'nothing' | 'unknown' {
  try {
    const hasLog = ['-wal', '-journal'].some((suffix) => lstatSync(store + suffix, { throwIfNoEntry: false })?.size)
    return hasLog ? holdsInCopy(store) : holdsIn(store)
  } catch {
    // Nobody can say: it neither gives way nor takes another's place.
    return 'unknown'
  }
}

function holdsIn(file: string) {
  const place = pathToFileURL(file)
  place.searchParams.set('immutable', '1')
  return look(new DatabaseSync(place, { readOnly: true }))
}

/** The newest rows are in the log, and SQLite would write as it reads them. */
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
 * Frees the name of a store for another one, where the first holds no session and the second does: nothing else would read the
 * second. Answers whether the name is free.
 */
export function freeStoreName(store: string, other: string, folder: string, mover: Mover, report: UpgradeReport): boolean {
  if (storeHolds(store) !== 'nothing' || storeHolds(other) !== 'sessions') return false
  const aside = setStoreAside(store, folder, mover)
  report.done.push(`set aside ${store}, which held no conversation, in ${aside}`)
  return true
}
