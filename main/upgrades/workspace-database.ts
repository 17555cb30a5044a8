/*
 * Opens and closes the workspace's database in the machine folder, then clears away the window's
 * old record folder in the workspace. Both halves write to one report, and a database that fails
 * to open is noted there without stopping the cleanup. The cleanup depends on its order: a store
 * with nothing but bookkeeping is deleted, what remains is merged into the set-aside folder, and
 * the emptied folder is removed last.
 */
import { lstatSync, mkdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { openWorkspaceDb } from '@tesselwick/workspace/lib/database/workspace-db.ts'
import { WORKSPACE_DATA_ENTRIES, WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { entryExists, isDirectorySync, readEntries } from './entries.ts'
import type { UpgradeFacts } from './facts.ts'
import { mergeEntrySync, removeEmptyFolder } from './move-entries.ts'
import { BOOKKEEPING } from './old-chat-store/keys.ts'
import { CHAT_DB_FILE_NAME, DB_FILE_SUFFIXES } from './old-names.ts'
import { emptyReport, whyLeft, whyTaken, type UpgradeReport } from './report.ts'

/** Makes sure that the workspace's database can be opened, and removes the records that betas kept about the window. */
export function settleWorkspaceDb({ machineDir, rootDir }: Pick<UpgradeFacts, 'machineDir' | 'rootDir'>): UpgradeReport {
  const settled = emptyReport()
  const file = path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.database)
  try {
    const { database, movedAside } = openWorkspaceDb(file)
    database.close()
    if (movedAside) settled.done.push(`moved aside ${file}, which SQLite could not read, to ${movedAside}`)
  } catch (error) {
    settled.left.push({ where: file, reason: whyLeft(error) })
  }
  const { setAsideDir, windowDir: dir } = workspaceLayout(rootDir)
  // Without this folder nothing is added to the report, so later launches stay quiet.
  if (isDirectorySync(dir)) removeWindowRecords({ dir, setAsideDir: path.join(setAsideDir, WORKSPACE_DATA_ENTRIES.window), settled })
  return settled
}

type Removing = { dir: string; setAsideDir: string; settled: UpgradeReport }

/** Deletes a store only if it is certainly empty. Everything else in the folder is set aside. */
function removeWindowRecords({ dir, setAsideDir, settled }: Removing): void {
  const leave = (where: string, error: unknown) => void settled.left.push({ where, reason: whyLeft(error) })
  const attempt = (place: string, run: () => void) => {
    try {
      run()
    } catch (error) {
      leave(place, error)
    }
  }
  const store = path.join(dir, CHAT_DB_FILE_NAME)
  attempt(store, () => {
    // A store that fails this test isn't an error. It stays in the folder and is set aside below
    // with the rest.
    if (!entryExists(store) || !holdsOnlyBookkeeping(store)) return
    for (const suffix of DB_FILE_SUFFIXES.toReversed()) rmSync(store + suffix, { force: true })
    settled.done.push(`removed ${store}, which held no records`)
  })
  // Read after the deletion, so that a removed store isn't also reported as set aside. If nothing
  // is left, no empty set-aside folder is created.
  const names = readEntries(dir)
  if (names.length)
    attempt(dir, () => {
      mkdirSync(setAsideDir, { recursive: true })
      const onTaken = (left: string, taken: string) => void settled.left.push({ where: left, reason: whyTaken(taken) })
      mergeEntrySync({ source: dir, target: setAsideDir, aside: `${dir}.gone`, onFailed: leave, onTaken })
      // What moved is found by looking at the old places again. If `chat.db` was already taken at
      // the target, it still exists here and gets no line.
      for (const name of names)
        if (!entryExists(path.join(dir, name))) settled.done.push(`set aside ${path.join(dir, name)} in ${setAsideDir}`)
    })
  removeEmptyFolder(dir)
  // The folder stays if an entry was left in it, so its removal is reported only after checking.
  if (!entryExists(dir)) settled.done.push(`removed ${dir}, the window's former record folder`)
}

/**
 * Whether a store contains nothing but its own bookkeeping. Returns false if it can't be read or has a log, because it could then contain
 * anything.
 */
function holdsOnlyBookkeeping(file: string): boolean {
  // Declared outside the `try` so that `finally` can close it when a query throws. An open handle
  // could block the later deletion or move on Windows.
  let database: DatabaseSync | undefined
  try {
    if (!lstatSync(file).isFile()) return false
    // An empty log has size 0 and counts as absent, while a log of ten bytes makes the store one
    // to keep.
    if (['-wal', '-journal'].some((suffix) => lstatSync(file + suffix, { throwIfNoEntry: false })?.size)) return false
    database = new DatabaseSync(file, { readOnly: true })
    const tables = database.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").all()
    // Without a `sessions` table, only a database with no tables at all is empty. One that has
    // just `notes` gives a length of 1, so the result is false.
    if (!tables.some(({ name }) => name === 'sessions')) return tables.length === 0
    return (
      tables.length === 1 &&
      database
        .prepare('SELECT key FROM sessions')
        .all()
        .every(({ key }) => BOOKKEEPING.has(String(key)))
    )
  } catch {
    return false
  } finally {
    database?.close()
  }
}
