import { constants } from 'node:fs'
import { copyFile, mkdir } from 'node:fs/promises'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { ok, type Result } from '@tesselwick/shared/result.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { ownSessionAmong } from '@tesselwick/workspace/lib/records/fold/own-session-among.ts'
import { SessionMessage, type SessionMessageRecord } from '@tesselwick/workspace/lib/session-message/message.ts'
import { SessionMessagePart, told } from '@tesselwick/workspace/lib/session-message/part.ts'
import { SessionMessageRelaxedPart } from '@tesselwick/workspace/lib/session-message/relaxed-part.ts'
import { TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import { z } from 'zod'
import { pause } from '../pause.ts'
import { sweepInterruptedToolCalls } from './interrupted-calls.ts'
import { BOOKKEEPING, kindOf, lastKeyPart, MESSAGES_KEY, StorageKey } from './keys.ts'
import { mendedSession, rebuiltMessage, withOwnPlace, type MessagePlace } from './mended-rows.ts'
import { runStoreMigrations } from './migrations.ts'
import { decodeStoredValue, getParsedStorageItem, STORE_TABLE_SCHEMA, wrapStorage, type ChatStore } from './store.ts'

/** What a store says about a session, apart from its messages. */
const ChatDbSessionSchema = z.object({
  id: StoreId.SessionSchema,
  createdAt: z.date(),
  updatedAt: z.date(),
  title: z.string(),
  /** Set once the app no longer chooses the title. */
  titleSettledAt: z.date().optional(),
  /** For a task: the session that started it, and the message in that session at which this happened. */
  parentId: StoreId.SessionSchema.optional(),
  forkedAtMessageId: told(StoreId.MessageSchema),
  handle: told(z.string()),
  starredAt: z.date().optional(),
  archivedAt: z.date().optional(),
  unreadAt: told(z.date()),
  /** Whether the person marked the session as unread, and not the app because of something new. */
  unreadByUser: told(z.boolean()),
  project: z.string().optional(),
  /** After which message the model's context was last cut, and for how much room. */
  rolledOverAfterMessageId: told(StoreId.MessageSchema),
  rolledOverUnderUsableTokens: told(z.number()),
  stoppedBy: told(z.enum(['person', 'agent', 'app'])),
})
export type ChatDbSession = z.output<typeof ChatDbSessionSchema>

const BrowserStateSchema = z.object({ visitedHosts: z.array(z.string()) })

/** A part as this build reads it, and as the store contains it. */
type ReadPart = { part: SessionMessagePart; stored: SessionMessageRelaxedPart }
export type ReadMessage = { message: SessionMessageRecord; parts: ReadPart[] }
export type ReadSession = {
  session: ChatDbSession
  messages: ReadMessage[]
  /** The hosts that the session's browser visited. */
  sites?: string[]
  /** Whether the title was made from the first message, because the session's own can't be read. */
  isTitleGuessed?: boolean
  /** Whether it can't be read if the person starred, archived or filed the chat. */
  hasLostMarks?: boolean
}
/** How much of a damaged store's messages can't be read. */
export type Missing = { messages: number; parts: number }
export type ChatDbRead = {
  /** Sorted by id. */
  sessions: ReadSession[]
  missing: Missing
  /** How many rows of each kind aren't used. */
  leftBehind: Record<string, number>
  /** How many unfinished calls were ended. */
  swept: number
}

/** Thrown if a store can't be read completely. Its chat isn't converted then. */
class Unreadable extends Error {}

type Options = {
  /** Mends or skips damaged rows, which would otherwise make the whole store unreadable. */
  skipsDamaged?: boolean
}

/**
 * Reads a whole store from a copy in the scratch folder, which the caller deletes. Migrations change only the copy. Rejects if the copy
 * can't be created or opened.
 */
export async function readChatDb(
  file: string,
  scratch: string,
  options: Options = {},
): Promise<({ kind: 'read' } & ChatDbRead) | { kind: 'unreadable'; error: string }> {
  await mkdir(scratch, { recursive: true })
  const copy = openCopy(await copyStore(file, scratch))
  const storage = options.skipsDamaged ? passingOverDamage(copy) : copy
  try {
    return { kind: 'read', ...(await readStorage(storage, options)) }
  } catch (error) {
    if (error instanceof Unreadable) return { kind: 'unreadable', error: error.message }
    throw error
  } finally {
    storage.dispose()
  }
}

/** The files that SQLite needs beside a database to open it. They may hold the newest rows. */
const LOGS = ['-wal', '-journal']

async function copyStore(file: string, scratch: string) {
  const copy = path.join(scratch, path.basename(file))
  await copyFile(file, copy, constants.COPYFILE_FICLONE)
  for (const log of LOGS) {
    await copyFile(file + log, copy + log, constants.COPYFILE_FICLONE).catch((error: unknown) => {
      if (codeOf(error) !== 'ENOENT') throw error
    })
  }
  return copy
}

function openCopy(copy: string): ChatStore {
  const database = new DatabaseSync(copy, { enableForeignKeyConstraints: false })
  try {
    // The file's origin is unknown, so don't trust functions in its schema. Nothing is ever committed to a copy, which avoids most of the
    // disk access.
    database.exec(`PRAGMA trusted_schema = OFF; PRAGMA synchronous = OFF; PRAGMA journal_mode = MEMORY; BEGIN; ${STORE_TABLE_SCHEMA}`)
    return wrapStorage(database)
  } catch (error) {
    database.close()
    throw error
  }
}

/** Treats unreadable rows as missing. A failing disk damages a few pages of a database and the rows on them. */
function passingOverDamage(store: ChatStore): ChatStore {
  return {
    ...store,
    getItemRaw(key, signal) {
      const read = store.getItemRaw(key, signal)
      return !read.ok && isOnDamagedPage(read.error) ? ok(null) : read
    },
    setItemRaw(key, value, signal) {
      const written = store.setItemRaw(key, value, signal)
      return !written.ok && isOnDamagedPage(written.error) ? ok() : written
    },
  }
}

const SQLITE_CORRUPT = 11
const SQLITE_NOTADB = 26
const sqliteCodeOf = (error: unknown) =>
  error instanceof Error && 'errcode' in error && typeof error.errcode === 'number' ? error.errcode & 0xff : undefined
const isOnDamagedPage = ({ cause }: Error) => sqliteCodeOf(cause) === SQLITE_CORRUPT

/** Whether a database can't be opened because of what it contains, and not because of the disk. */
export const isDestroyed = (error: unknown): boolean => [SQLITE_CORRUPT, SQLITE_NOTADB].includes(sqliteCodeOf(error) ?? 0)

async function readStorage(storage: ChatStore, { skipsDamaged = false }: Options): Promise<ChatDbRead> {
  const migrated = await runStoreMigrations(storage)
  if (!migrated.ok) throw new Unreadable(`The store's migrations failed: ${migrated.error.message}`, { cause: migrated.error })
  const swept = sweepInterruptedToolCalls(storage)
  const reading: Reading = { missing: { messages: 0, parts: 0 }, skipsDamaged, storage, taken: new Set() }
  const { missing, taken } = reading
  const found: FoundSession[] = []
  const ids = idsBelow(storage, StorageKey.sessions(), StoreId.SessionSchema)
  for (const id of ids) found.push(await readSession(id, reading))
  // Messages of other sessions without a row are what is left of deleted tasks, unless the chat's own session is among them.
  if (!found.some(({ isOfUnknownParent, session }) => !isOfUnknownParent && !session.parentId)) {
    const withMessages = need('the list of keys', storage.getKeys(MESSAGES_KEY)).flatMap((key) => StorageKey.sessionOf(key) ?? [])
    for (const id of new Set(withMessages)) if (!ids.includes(id)) found.push(await readSession(id, reading))
  }
  const left = new Map<string, number>()
  for (const key of need('the list of keys', storage.getKeys())) {
    if (!taken.has(key) && !BOOKKEEPING.has(key)) left.set(kindOf(key), (left.get(kindOf(key)) ?? 0) + 1)
  }
  return {
    sessions: withParents(found).toSorted((one, other) => (one.session.id < other.session.id ? -1 : 1)),
    missing,
    leftBehind: Object.fromEntries(left),
    swept: swept.ok ? swept.value.swept : 0,
  }
}

/** A session, and whether its damaged row no longer says if it is the chat's own or that of a task. */
type FoundSession = ReadSession & { isOfUnknownParent?: boolean }

async function readSession(id: SessionId, reading: Reading): Promise<FoundSession> {
  const { skipsDamaged, storage, taken } = reading
  const key = StorageKey.session(id)
  const read = getParsedStorageItem(key, ChatDbSessionSchema, storage)
  const row = skipsDamaged && isDamaged(read) ? undefined : need(key, read)
  if (row) taken.add(key)
  const messages = await readMessages(id, reading)
  const sites = readSites(storage, id, taken)
  if (row) return { session: row, messages, ...(sites && { sites }) }
  const value = need(key, storage.getItemRaw(key))
  const { lacks, session } = mendedSession({ id, messages, schema: ChatDbSessionSchema, value: decodeStoredValue(value) })
  const hasLostMarks = ['archivedAt', 'project', 'starredAt'].some(lacks)
  return { session, messages, hasLostMarks, isOfUnknownParent: lacks('parentId'), isTitleGuessed: lacks('title'), ...(sites && { sites }) }
}

/** Leaves out sessions of which nothing is known. */
function withParents(found: readonly FoundSession[]): ReadSession[] {
  const sessions = found.filter(({ isOfUnknownParent, messages }) => !isOfUnknownParent || messages.length)
  const own = ownSessionAmong(
    sessions.map(({ isOfUnknownParent, session: { id, parentId } }) => ({
      id,
      header: isOfUnknownParent ? undefined : { parent: parentId },
    })),
  )
  return sessions.map(({ isOfUnknownParent, ...read }) =>
    isOfUnknownParent && own && read.session.id !== own ? { ...read, session: { ...read.session, parentId: own } } : read,
  )
}

function need<Value>(what: string, read: Result<Value, Error>): Value {
  if (read.ok) return read.value
  throw new Unreadable(`${what}: ${read.error.message}`, { cause: read.error })
}

/** Returns the sorted ids of the rows below a key. Skips anything that isn't a valid id. */
function idsBelow<Schema extends z.ZodType<string>>(storage: ChatStore, base: string, schema: Schema): z.output<Schema>[] {
  const ids = need('the list of keys', storage.getKeys(base)).flatMap((key) => schema.safeParse(lastKeyPart(key)).data ?? [])
  return Array.from(new Set(ids)).toSorted()
}

type Reading = Required<Options> & { missing: Missing; storage: ChatStore; taken: Set<string> }

const isDamaged = (read: Result<unknown, Error>) => !read.ok && !(read.error instanceof TypedError.Storage)

async function readMessages(sessionId: SessionId, reading: Reading): Promise<ReadMessage[]> {
  const { missing, skipsDamaged, storage, taken } = reading
  const messages: ReadMessage[] = []
  for (const id of idsBelow(storage, StorageKey.messages(sessionId), StoreId.MessageSchema)) {
    const key = StorageKey.message(sessionId, id)
    const read = getParsedStorageItem(key, SessionMessage.Schema, storage)
    if (skipsDamaged && isDamaged(read)) {
      const parts = await readParts({ id, sessionId }, reading)
      if (parts.length) {
        taken.add(key)
        messages.push({ message: rebuiltMessage({ id, sessionId }, parts), parts })
      } else missing.messages++
    } else if (read.ok || !(read.error instanceof TypedError.NotFound)) {
      const message = need(key, read)
      taken.add(key)
      messages.push({ message, parts: await readParts({ id: message.id, sessionId: message.metadata.sessionId }, reading) })
    }
  }
  return messages
}

async function readParts({ id: messageId, sessionId }: MessagePlace, reading: Reading): Promise<ReadPart[]> {
  const { missing, skipsDamaged, storage, taken } = reading
  const parts: ReadPart[] = []
  for (const id of idsBelow(storage, StorageKey.parts(sessionId, messageId), StoreId.PartSchema)) {
    await pause()
    const key = StorageKey.part(sessionId, messageId, id)
    const read = getParsedStorageItem(key, SessionMessageRelaxedPart.Schema, storage)
    if (skipsDamaged && isDamaged(read)) {
      missing.parts++
      continue
    }
    const value = need(key, read)
    const stored = skipsDamaged ? withOwnPlace(value, { id, messageId, sessionId }) : value
    const part = SessionMessagePart.RecordSchema.safeParse(inRecord(stored))
    if (!part.success) throw new Unreadable(`${key}: ${z.prettifyError(part.error)}`)
    taken.add(key)
    parts.push({ part: part.data, stored })
  }
  return parts
}

/**
 * Returns a part as its record will contain it, with a note's times as text. A schema may accept only one of the two forms, so that the
 * record would otherwise read differently from the store.
 */
function inRecord(part: SessionMessageRelaxedPart): unknown {
  return 'data' in part ? { ...part, ...(JSON.parse(JSON.stringify({ data: part.data })) as object) } : part
}

function readSites(storage: ChatStore, sessionId: SessionId, taken: Set<string>): string[] | undefined {
  const key = StorageKey.browserState(sessionId)
  const value = decodeStoredValue(need(key, storage.getItemRaw(key)))
  if (value === undefined) return undefined
  taken.add(key)
  return BrowserStateSchema.safeParse(value).data?.visitedHosts
}
