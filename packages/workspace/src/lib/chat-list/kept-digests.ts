import { deserialize, serialize } from 'node:v8'
import { recordChangeCount } from '../chats/record-changes.ts'
import { inTransaction, leaveIfDamaged, versionMatches, workspaceTables } from '../database/workspace-db.ts'
import { chatDir } from '../files/open-places.ts'
import type { ChatId } from '../ids/folder-name.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'
import type { ChatDigest } from './digest.ts'
import { filesStamp } from './files-stamp.ts'

// Keeps digests of chats on this computer, so that a workspace with ten thousand chats opens without reading them all again.

/**
 * A hash of `digest.ts` and everything it imports, inserted by the build. Digests made by other code are discarded and the chats read
 * again.
 */
declare const DIGEST_CODE: string | undefined
const madeBy = typeof DIGEST_CODE === 'string' ? DIGEST_CODE : 'source'

const TABLE = `
  CREATE TABLE IF NOT EXISTS chat_digests (chat TEXT PRIMARY KEY, stamp TEXT NOT NULL, digest BLOB NOT NULL, asked_at INTEGER NOT NULL)
    STRICT, WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS chat_digests_asked_at ON chat_digests (asked_at)
`
const tables = workspaceTables((database) => {
  inTransaction(database, () => {
    // A table made by another version may have other columns.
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
 * Identifies the current state of a chat's files. Undefined once this process has written to the chat. Includes the code's version, the
 * workspace's folder and the device, because each of them can change what is read from the same files.
 */
export function stampOfUnchanged(chatId: ChatId): string | undefined {
  if (recordChangeCount(chatId)) return undefined
  const { deviceId, rootDir } = getWorkspaceConfig()
  return filesStamp(chatDir(chatId), [madeBy, deviceId, rootDir].join('\n'))
}

export function keptDigest(chatId: ChatId, stamp: string): ChatDigest | undefined {
  try {
    const { digest } = tables()?.find.get(chatId, stamp) ?? {}
    return digest instanceof Uint8Array ? (deserialize(digest) as ChatDigest) : undefined
  } catch (error) {
    // Fall back to reading the chat itself.
    leaveIfDamaged(error)
    return undefined
  }
}

/** The chats in which the person wrote most recently, without reading any chat. The list shows these first. */
export function newestKept(count: number): string[] {
  try {
    return (tables()?.newest.all(count) ?? []).map(({ chat }) => String(chat))
  } catch (error) {
    leaveIfDamaged(error)
    return []
  }
}

/**
 * Saves only the time of the person's last message. An active chat gets a new digest only at the next launch, but that launch must already
 * know that the chat is among the newest.
 */
export function keepAskedAt(chatId: ChatId, askedAt: number): void {
  try {
    tables()?.setAskedAt.run(askedAt, chatId)
  } catch (error) {
    // At worst, the chat appears a moment later at the next launch.
    leaveIfDamaged(error)
  }
}

const askedAtOf = ({ lastUserMessageAt, session }: ChatDigest) => lastUserMessageAt ?? session.createdAt.getTime()

const waiting = new Map<ChatId, { stamp: string; digest: ChatDigest }>()
const KEEP_AFTER_MS = 500
/** How long digests are written before other work gets a turn. */
const WRITING_MS = 4
let timer: NodeJS.Timeout | undefined

export function keepDigest(chatId: ChatId, stamp: string, digest: ChatDigest): void {
  // The digest may include a change that was made while the chat was read, but the stamp doesn't.
  if (recordChangeCount(chatId)) return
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
    waiting.clear()
    leaveIfDamaged(error)
  }
  if (waiting.size) timer = setTimeout(keepSome, 0).unref()
}
