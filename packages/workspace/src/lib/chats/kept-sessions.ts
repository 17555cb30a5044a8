import { lstatSync } from 'node:fs'
import { inTransaction, leaveIfDamaged, versionMatches, workspaceTables } from '../database/workspace-db.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'

// Remembers the session of each chat's folder. It can only change together with the folder's list of files, so at startup the app checks
// all folders but reads only those that have changed.

/** Increase this when the way in which a folder names its session changes. */
const VERSION = 1

const tables = workspaceTables((database) => {
  inTransaction(database, () => {
    if (!versionMatches(database, 'chat_sessions', VERSION)) database.exec('DROP TABLE IF EXISTS chat_sessions')
    database.exec(`
      CREATE TABLE IF NOT EXISTS chat_sessions (chat TEXT PRIMARY KEY, stamp TEXT NOT NULL, session TEXT NOT NULL) STRICT, WITHOUT ROWID
    `)
  })
  const all = database.prepare('SELECT chat, stamp, session FROM chat_sessions')
  // Twice as fast as rows with column names, and there are thousands.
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
    // These rows need no validation, because this computer wrote them from checked values.
    const rows = (tables()?.all.all() ?? []) as unknown as KeptSession[]
    return new Map(rows.map((row) => [row[0], row]))
  } catch (error) {
    // Fall back to reading the folders.
    leaveIfDamaged(error)
    return new Map()
  }
}

/** The coarsest clock of any disk. Within one step, a second change to a folder would go unnoticed. */
const CLOCK_STEP_MS = 2_000

/** Identifies the current state of a folder's list of files. Undefined if the folder changed just now or can't be read. */
export function folderStamp(folder: string): string | undefined {
  try {
    const stats = lstatSync(folder)
    return stats.isDirectory() && Date.now() - stats.ctimeMs >= CLOCK_STEP_MS ? `${stats.ino}:${stats.ctimeMs}` : undefined
  } catch {
    // The folder is gone or can't be read. The caller will find out when it reads the folder.
    return undefined
  }
}

type SeenFolders = { chatsDir: string; stamps: ReadonlyMap<string, string> }
let seen: SeenFolders | undefined

/** Hands the stamps of a chats folder on to the index, which would otherwise look at the same thousands of folders a moment later. */
export function handOnStamps(folders: SeenFolders): void {
  seen = folders
}

/** The stamps that were handed on for this chats folder, by name. They can be taken once, because they soon become outdated. */
export function takeStamps(chatsDir: string): SeenFolders['stamps'] {
  const stamps = seen?.chatsDir === chatsDir ? seen.stamps : new Map()
  seen = undefined
  return stamps
}

const KEEP_AFTER_MS = 5_000
/** How many rows to write at once, which takes a few milliseconds. */
const AT_ONCE = 500

/** Saves what was read at startup, after a delay that lets the startup finish. */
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
      leaveIfDamaged(error)
      return
    }
    if (from + AT_ONCE < read.length) setTimeout(writeSome, 0, from + AT_ONCE).unref()
  }
  setTimeout(writeSome, KEEP_AFTER_MS, 0).unref()
}
