import { lstatSync } from 'node:fs'
import { inTransaction, leaveIfDamaged, versionMatches, workspaceTables } from '../database/workspace-db.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'

// Which session each chat's folder named when this computer last read it. That changes with the files in the folder alone,
// so a start looks at the folders, and reads only those that have changed.

/** To be raised when a folder names its session in another way than before. */
const VERSION = 1

const tables = workspaceTables((database) => {
  inTransaction(database, () => {
    if (!versionMatches(database, 'chat_sessions', VERSION)) database.exec('DROP TABLE IF EXISTS chat_sessions')
    database.exec(`
      CREATE TABLE IF NOT EXISTS chat_sessions (chat TEXT PRIMARY KEY, stamp TEXT NOT NULL, session TEXT NOT NULL) STRICT, WITHOUT ROWID
    `)
  })
  const all = database.prepare('SELECT chat, stamp, session FROM chat_sessions')
  // Half the time of rows by name, and there are thousands.
  all.setReturnArrays(true)
  return {
    database,
    all,
    keep: database.prepare('INSERT OR REPLACE INTO chat_sessions VALUES (?, ?, ?)'),
    forget: database.prepare('DELETE FROM chat_sessions WHERE chat = ?'),
  }
})

export type KeptSession = [chat: ChatId, stamp: string, session: SessionId]

export function keptSessions(): Map<string, KeptSession> {
  try {
    // This computer wrote them from what it had checked.
    const rows = (tables()?.all.all() ?? []) as unknown as KeptSession[]
    return new Map(rows.map((row) => [row[0], row]))
  } catch (error) {
    // The folders are read then.
    leaveIfDamaged(error)
    return new Map()
  }
}

/** A folder may change again within a step of its disk's clock, which shows in no time: some count by two seconds. */
const CLOCK_STEP_MS = 2_000

/** What a folder's list of files stands at; nothing for one that changed just now, or that cannot be looked at. */
export function folderStamp(folder: string): string | undefined {
  try {
    const stats = lstatSync(folder)
    return stats.isDirectory() && Date.now() - stats.ctimeMs >= CLOCK_STEP_MS ? `${stats.ino}:${stats.ctimeMs}` : undefined
  } catch {
    // Gone, or closed to us: the folder is read, which tells.
    return undefined
  }
}

const KEEP_AFTER_MS = 5_000
/** How many are written in one go, which takes a few milliseconds. */
const AT_ONCE = 500

/** Writes what a start has learned, once that has calmed down. */
export function keepSessions(read: readonly KeptSession[], gone: readonly string[]): void {
  const opened = tables()
  if (!opened || (!read.length && !gone.length)) return
  const { database, forget, keep } = opened
  const writeSome = (from: number) => {
    if (!database.isOpen) return
    try {
      inTransaction(database, () => {
        if (!from) for (const chat of gone) forget.run(chat)
        for (const row of read.slice(from, from + AT_ONCE)) keep.run(...row)
      })
    } catch (error) {
      // Those folders are read again the next time.
      leaveIfDamaged(error)
      return
    }
    if (from + AT_ONCE < read.length) setTimeout(writeSome, 0, from + AT_ONCE).unref()
  }
  setTimeout(writeSome, KEEP_AFTER_MS, 0).unref()
}
