import { workspaceTables } from '../../database/workspace-db.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import type { SessionId } from '../../ids/store-id.ts'
import type { KeptCursor } from './open-log.ts'

// How this device left its logs when they were last flushed, kept on this computer: it tells a log that
// a sync service has put an older version in the place of.

type Whose = { chat: ChatId; session: SessionId; device: DeviceId }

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

export function ownLogCursor({ chat, device, session }: Whose): KeptCursor | undefined {
  try {
    const { last_seq: lastSeq, name, size, tail_hash: tailHash } = tables()?.find.get(chat, session, device) ?? {}
    const isWhole = typeof name === 'string' && typeof lastSeq === 'number' && typeof size === 'number' && typeof tailHash === 'string'
    return isWhole ? { name, cursor: { lastSeq, size, tailHash } } : undefined
  } catch {
    // Without it the log is read whole, and still told from another's.
    return undefined
  }
}

export function keepOwnLogCursor({ chat, device, session }: Whose, { cursor, name }: KeptCursor): void {
  try {
    tables()?.keep.run(chat, session, device, name, cursor.lastSeq, cursor.size, cursor.tailHash)
  } catch {
    // The one kept before serves too: what it covers is still the log's beginning.
  }
}
