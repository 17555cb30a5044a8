import { deserialize, serialize } from 'node:v8'
import { createHash } from 'node:crypto'
import { lstatSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { changesOf } from '../chats/record-changes.ts'
import { inTransaction, leaveIfDamaged, versionMatches, workspaceTables } from '../database/workspace-db.ts'
import { chatDir } from '../files/open-places.ts'
import type { ChatId } from '../ids/folder-name.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'
import type { ChatDigest } from './digest.ts'
import { parseRecordFileName } from '../records/format/record-file-names.ts'

// What the list knew of each chat when it was last read from its files, kept on this computer: a
// workspace of ten thousand chats opens without reading them all again.

/** A hash of `digest.ts` and all that it imports, which the build puts here: what other code has made of a chat is read anew. */
declare const DIGEST_CODE: string | undefined
const madeBy = typeof DIGEST_CODE === 'string' ? DIGEST_CODE : 'source'

const TABLE = `
  CREATE TABLE IF NOT EXISTS chat_digests (chat TEXT PRIMARY KEY, stamp TEXT NOT NULL, digest BLOB NOT NULL, asked_at INTEGER NOT NULL)
    STRICT, WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS chat_digests_asked_at ON chat_digests (asked_at)
`
const tables = workspaceTables((database) => {
  inTransaction(database, () => {
    // One that was made in other words may have other columns.
    if (!versionMatches(database, 'chat_digests', TABLE)) database.exec('DROP TABLE IF EXISTS chat_digests')
    database.exec(TABLE)
  })
  return {
    database,
    find: database.prepare('SELECT digest FROM chat_digests WHERE chat = ? AND stamp = ?'),
    keep: database.prepare('INSERT OR REPLACE INTO chat_digests VALUES (?, ?, ?, ?)'),
    newest: database.prepare('SELECT chat FROM chat_digests ORDER BY asked_at DESC LIMIT ?'),
    setAskedAt: database.prepare('UPDATE chat_digests SET asked_at = ? WHERE chat = ?'),
  }
})

/**
 * What the files of a chat stand at, while this process has written nothing in it; nothing otherwise.
 * Other code, places and device ids may read the same files differently.
 */
export function stampOfUnchanged(chatId: ChatId): string | undefined {
  if (changesOf(chatId)) return undefined
  const { deviceId, rootDir } = getWorkspaceConfig()
  return filesStamp(chatDir(chatId), [madeBy, deviceId, rootDir].join('\n'))
}

export function keptDigest(chatId: ChatId, stamp: string): ChatDigest | undefined {
  try {
    const { digest } = tables()?.find.get(chatId, stamp) ?? {}
    return digest instanceof Uint8Array ? (deserialize(digest) as ChatDigest) : undefined
  } catch (error) {
    // The chat itself is read then.
    leaveIfDamaged(error)
    return undefined
  }
}

/** The chats that the person wrote in last, as far as is known without reading any: those to be listed first. */
export function newestKept(count: number): string[] {
  try {
    return (tables()?.newest.all(count) ?? []).map(({ chat }) => String(chat))
  } catch (error) {
    leaveIfDamaged(error)
    return []
  }
}

/** A chat that goes on is read and kept again only at the next launch, which has to know by then that it is a new one. */
export function keepAskedAt(chatId: ChatId, askedAt: number): void {
  try {
    tables()?.setAskedAt.run(askedAt, chatId)
  } catch (error) {
    // The chat is listed a moment later the next time.
    leaveIfDamaged(error)
  }
}

const askedAtOf = ({ lastUserMessageAt, session }: ChatDigest) => lastUserMessageAt ?? session.createdAt.getTime()

const waiting = new Map<ChatId, { stamp: string; digest: ChatDigest }>()
const KEEP_AFTER_MS = 500
/** How long they are written in one go. */
const WRITING_MS = 4
let timer: NodeJS.Timeout | undefined

export function keepDigest(chatId: ChatId, stamp: string, digest: ChatDigest): void {
  // A change that came while the chat was read may be in the digest, and not in the stamp.
  if (changesOf(chatId)) return
  waiting.set(chatId, { stamp, digest })
  timer ??= setTimeout(keepSome, KEEP_AFTER_MS).unref()
}

function keepSome() {
  timer = undefined
  const opened = tables()
  if (!opened) return waiting.clear()
  const { database, keep } = opened
  try {
    inTransaction(database, () => {
      const pause = performance.now() + WRITING_MS
      for (const [chatId, { digest, stamp }] of waiting) {
        waiting.delete(chatId)
        keep.run(chatId, stamp, serialize(digest), askedAtOf(digest))
        if (performance.now() >= pause) break
      }
    })
  } catch (error) {
    // The chats are read again the next time.
    waiting.clear()
    leaveIfDamaged(error)
  }
  if (waiting.size) timer = setTimeout(keepSome, 0).unref()
}

/**
 * Changes whenever a record file of a chat's folder gains something. Files only grow, but some sync
 * services make one at its full length and fill it later, which only its time tells. `also` is what else
 * the stamp stands for. Nothing when the folder or one of its files cannot be looked at.
 */
function filesStamp(chatFolder: string, also = ''): string | undefined {
  try {
    // At once: handed to other threads, a few small looks cost several times as much.
    const names = readdirSync(chatFolder).filter((name) => parseRecordFileName(name))
    const files = names.toSorted().map((name) => {
      const { mtimeMs, size } = lstatSync(path.join(chatFolder, name))
      return `${name}:${size}:${mtimeMs}`
    })
    return createHash('sha256')
      .update([also, ...files].join('\n'))
      .digest('base64url')
  } catch {
    return undefined
  }
}
