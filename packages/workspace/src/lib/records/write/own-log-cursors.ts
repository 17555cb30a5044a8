import { leaveIfDamaged, workspaceTables } from '../../database/workspace-db.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import type { SessionId } from '../../ids/store-id.ts'
import type { KeptCursor } from './open-log.ts'

// Remembers the state in which this device left its logs after the last flush. This reveals when a sync service has replaced one with an
// older version.

type WhoseLog = { chat: ChatId; session: SessionId; device: DeviceId }

const tables = workspaceTables((database) => {
  database.exec(`
    CREATE TABLE IF NOT EXISTS own_logs (
      chat TEXT NOT NULL, session TEXT NOT NULL, device TEXT NOT NULL,
      name TEXT NOT NULL, last_seq INTEGER NOT NULL, size INTEGER NOT NULL, tail_hash TEXT NOT NULL,
      PRIMARY KEY (chat, session, device)
    ) STRICT, WITHOUT ROWID
  `)
  return {
    find: database.prepare('SELECT name, last_seq, size, tail_hash FROM own_logs WHERE chat = ? AND session = ? AND device = ?'),
    keep: database.prepare('INSERT OR REPLACE INTO own_logs VALUES (?, ?, ?, ?, ?, ?, ?)'),
  }
})

/**
 * Cursors that aren't in the database yet. They are saved with a delay, because logs may be flushed very often, and an older cursor works
 * too: it covers the beginning of the log.
 */
const unsaved = new Map<string, { whose: WhoseLog; kept: KeptCursor }>()
const KEEP_AFTER_MS = 250
let timer: NodeJS.Timeout | undefined

export function ownLogCursor(whose: WhoseLog): KeptCursor | undefined {
  const known = unsaved.get(keyOf(whose))
  if (known) return known.kept
  try {
    const row = tables()?.find.get(whose.chat, whose.session, whose.device) ?? {}
    const { last_seq: lastSeq, name, size, tail_hash: tailHash } = row
    const isWhole = typeof name === 'string' && typeof lastSeq === 'number' && typeof size === 'number' && typeof tailHash === 'string'
    return isWhole ? { name, cursor: { lastSeq, size, tailHash } } : undefined
  } catch (error) {
    // Without a cursor, the whole log is read.
    leaveIfDamaged(error)
    return undefined
  }
}

export function keepOwnLogCursor(whose: WhoseLog, kept: KeptCursor): void {
  unsaved.set(keyOf(whose), { whose, kept })
  timer ??= setTimeout(keepOwnLogCursors, KEEP_AFTER_MS).unref()
}

/** Saves all unsaved cursors now. Call this when closing logs. */
export function keepOwnLogCursors(): void {
  clearTimeout(timer)
  timer = undefined
  const all = Array.from(unsaved.values())
  unsaved.clear()
  try {
    for (const { kept, whose } of all) {
      const { lastSeq, size, tailHash } = kept.cursor
      tables()?.keep.run(whose.chat, whose.session, whose.device, kept.name, lastSeq, size, tailHash)
    }
  } catch (error) {
    leaveIfDamaged(error)
  }
}

const keyOf = ({ chat, device, session }: WhoseLog) => `${chat} ${session} ${device}`
