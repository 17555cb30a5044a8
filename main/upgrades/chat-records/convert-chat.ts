import { mkdirSync, renameSync, rmSync, type Dirent } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { recordNames } from '@tesselwick/workspace/lib/records/fold/fold-folder.ts'
import { type ChatDbRead, isDestroyed, readChatDb } from '../old-chat-store/read.ts'
import { CHAT_DB_FILE_NAME } from '../old-names.ts'
import { whyLeft } from '../report.ts'
import {
  checkedRecordsFolderIn,
  entriesIn,
  moveIntoPlace,
  nextGeneration,
  otherStoreIn,
  recordsThere,
  recover,
  conversionFolderIn,
  sizesIn,
  storeFiles,
  type RecordsThere,
  type StoreFile,
} from './chat-folder.ts'
import { type Difference, MOST_DIFFERENCES } from './checks/differences.ts'
import { verify } from './checks/verify.ts'
import { withDamageNote } from './damage-note.ts'
import { missingInRecords } from './missing-in-records.ts'
import { writeRecords } from './write-records.ts'

export type Converting = { app: string; device: DeviceId }

type Converted = Pick<ChatDbRead, 'leftBehind' | 'swept'> & {
  sessions: number
  messages: number
  parts: number
  logBytes: number
  blobs: number
  blobBytes: number
}
/** What happened to one chat. */
export type ChatOutcome =
  | { kind: 'no-store' }
  | { kind: 'converted'; store: StoreFile[]; converted: Converted }
  /** The chat's records already contained everything in its store. Otherwise, only what they lacked was added. */
  | { kind: 'already-converted'; store: StoreFile[] }
  // With these results, the chat stays in its old store.
  | { kind: 'different'; differences: Difference[] }
  | { kind: 'unreadable' | 'failed'; error: string }
  /** Its records have everything that can be read, but some of the store can't be. */
  | { kind: 'salvaged'; error: string }

/** The subfolder of the scratch folder in which a store's copy is read. */
const SOURCE = 'source'

/**
 * Converts one chat's old store to records. Before these are moved into the chat's folder, checks that they contain the same as the store.
 */
export async function convertChat(folder: string, converting: Converting): Promise<ChatOutcome> {
  try {
    return await convert(folder, converting)
  } catch (error) {
    return isDestroyed(error) ? { kind: 'unreadable', error: messageOf(error) } : { kind: 'failed', error: whyLeft(error) }
  }
}

async function convert(folder: string, { app, device }: Converting): Promise<ChatOutcome> {
  let entries = entriesIn(folder)
  if (await recover(folder, entries)) entries = entriesIn(folder)
  const store = storeFiles(folder, entries)
  if (!store.length) return withoutStore(folder, entries, device)
  const there = await recordsThere(folder, device, entries)
  if (!store.some((file) => file.path === path.join(folder, CHAT_DB_FILE_NAME))) {
    // The database itself was the first to be set aside, or is the last to be delivered by a sync service.
    if (there.kind === 'history') return { kind: 'already-converted', store }
    return { kind: 'failed', error: NOT_THERE_YET }
  }
  const name = path.basename(folder)
  const chat = ChatIdSchema.safeParse(name)
  if (!chat.success) return { kind: 'failed', error: `“${name}” isn’t a name that a chat can have.` }
  const scratch = conversionFolderIn(folder)
  mkdirSync(scratch)
  try {
    const readStore = async (skipsDamaged: boolean) => {
      const source = path.join(scratch, SOURCE)
      const read = await readChatDb(path.join(folder, CHAT_DB_FILE_NAME), source, { skipsDamaged })
      await rm(source, { recursive: true, force: true })
      return read
    }
    const writing = { app, chat: chat.data, device, folder, scratch, store }
    const whole = await readStore(false)
    if (whole.kind === 'read') return await bringOver(whole, there, writing)
    const rest = await readStore(true)
    if (rest.kind === 'unreadable' || !rest.sessions.some(({ messages }) => messages.length)) return whole
    const outcome = await bringOver({ ...rest, sessions: withDamageNote(rest) }, there, writing)
    return outcome.kind === 'different' ? outcome : { kind: 'salvaged', error: whole.error }
  } finally {
    rmSync(scratch, { recursive: true, force: true })
  }
}

/** Writes what a chat's records lack of its store. */
async function bringOver(read: ChatDbRead, there: RecordsThere, writing: Omit<Writing, 'read' | 'restating'>): Promise<ChatOutcome> {
  if (there.kind === 'none') return write({ ...writing, read, restating: there.restating })
  const { continuesFor, sessions } = await missingInRecords(writing.folder, read)
  if (!sessions.length) return { kind: 'already-converted', store: writing.store }
  return write({ ...writing, continuesFor, read: { ...read, sessions }, restating: [] })
}

const NOT_THERE_YET = 'Its conversation hasn’t arrived on this computer yet. Wait until your sync service has finished.'

/**
 * Returns the result for a chat without a store. That is normal once a chat has been converted. Without any records, its store may still be
 * arriving, and must not be forgotten.
 */
async function withoutStore(folder: string, entries: readonly Dirent[], device: DeviceId): Promise<ChatOutcome> {
  const isLink = entries.some((entry) => entry.name === CHAT_DB_FILE_NAME && entry.isSymbolicLink())
  const other = entries.some(({ name }) => name.startsWith('.') || name.endsWith('.db')) ? otherStoreIn(folder) : undefined
  if ((!isLink && !other) || (await recordsThere(folder, device, entries)).kind === 'history') return { kind: 'no-store' }
  return { kind: 'failed', error: isLink ? 'Its “chat.db” is a link. Put the file itself in this folder, then try again.' : NOT_THERE_YET }
}

type Writing = Converting & {
  chat: ChatId
  /** Says how much of a session's existing logs has been read, if these stay. */
  continuesFor?: (session: SessionId) => Record<string, number>
  folder: string
  read: ChatDbRead
  scratch: string
  store: StoreFile[]
} & Pick<Extract<RecordsThere, { kind: 'none' }>, 'restating'>

async function write({ app, chat, continuesFor, device, folder, read, restating: begun, scratch, store }: Writing): Promise<ChatOutcome> {
  const sessions = new Set(read.sessions.map(({ session }) => session.id))
  // Replace logs that contain only the start of a session by the complete ones.
  const restating = begun.filter(({ session }) => sessions.has(session)).map(({ file }) => file)
  const staying = recordNames(entriesIn(folder)).filter((name) => !restating.includes(path.join(folder, name)))
  const refused = await writeRecords(read, {
    app,
    chat,
    continuesFor,
    device,
    folder: scratch,
    generationOf: (session) => nextGeneration(staying, session, device),
  })
  const differences = [...refused, ...(await verify(scratch, read))].slice(0, MOST_DIFFERENCES)
  if (differences.length) return { kind: 'different', differences }
  const sizes = sizesIn(scratch)
  for (const file of restating) rmSync(file)
  const committed = checkedRecordsFolderIn(folder)
  // From this point, the conversion will be completed, if necessary by the next launch.
  renameSync(scratch, committed)
  await moveIntoPlace(committed, folder)
  const messages = read.sessions.flatMap((session) => session.messages)
  const parts = messages.reduce((sum, message) => sum + message.parts.length, 0)
  const { leftBehind, swept } = read
  return {
    kind: 'converted',
    store,
    converted: { sessions: read.sessions.length, messages: messages.length, parts, swept, leftBehind, ...sizes },
  }
}
