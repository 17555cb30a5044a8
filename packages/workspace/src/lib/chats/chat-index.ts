import { accessSync, constants, lstatSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { codeOf } from '../files/own-file.ts'
import { host } from '../host.ts'
import { ChatIdSchema, type ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'
import { folderStamp, keepSessions, keptSessions, type KeptSession } from './kept-sessions.ts'
import { chatSessionIn, dirsIn, listDirs, NOT_HERE_YET, sessionInNow } from './own-session.ts'
import { recordChanged } from './record-changes.ts'

/** Which session each chat is, and the other way round. Lookups are answered from here, without the disk. */
type ChatIndex = {
  /** The chats folder that it is of. */
  root: string
  chats: Map<ChatId, SessionId>
  sessions: Map<SessionId, ChatId>
  /** The names of the folders that have yet to be looked at. */
  unread: Set<string>
}

let current: ChatIndex | undefined
let reading: Promise<void> = Promise.resolve()
let withheld: ReadonlySet<string> = new Set()
/** Folders in which no session was found as the index was read. */
let skipped: readonly string[] = []

/**
 * What a lookup meets before `loadChatIndex` has read the folder: a refusal, an index read there and
 * then (for programs that look up a chat and end), or one that holds nothing.
 */
export const indexing: { unread: 'refuse' | 'read' | 'empty' } = { unread: 'refuse' }

/** How long the index is read before others get their turn. */
const READING_MS = 4
/** A workspace opens after this, however many chats it holds: the first window waits for it. */
const OPEN_AFTER_MS = 40
/** From then on the start of the window has most of the process. */
const REST_MS = 8
/** Folders that named no session are looked at once more: another program may have kept a file to itself for the moment. */
const SKIPPED_WAIT_MS = 30_000

/**
 * Begins to read the index of a chats folder, and answers when there is enough of it to go on with. To be awaited as the workspace
 * starts, before anything looks for a chat. A chat that is asked for by its id is found from then on; for what needs all of them there
 * is `allChatsFound`.
 */
export async function loadChatIndex(root: string = getWorkspaceConfig().chatsDir): Promise<void> {
  const index = emptyIndex(root)
  // An id begins with the day on which its chat was made: the newest are found first.
  for (const name of (await dirsIn(root)).toSorted().toReversed()) if (!withheld.has(name)) index.unread.add(name)
  current = index
  reading = readFolders(index)
  await withinTimeout(reading, OPEN_AFTER_MS)
}

/** Settles once every chat is in the index. */
export const allChatsFound = (): Promise<void> => reading
export const hasFoundAllChats = (): boolean => !readChatIndex().unread.size

async function readFolders(index: ChatIndex) {
  const { root, unread } = index
  const known = keptSessions()
  const read: KeptSession[] = []
  const later: string[] = []
  const withoutSession: string[] = []
  const opensAt = performance.now() + OPEN_AFTER_MS
  let pause = performance.now() + READING_MS
  for (const name of unread) {
    unread.delete(name)
    const folder = `${root}${path.sep}${name}`
    // Before the reading: what comes meanwhile is read the next time.
    const stamp = folderStamp(folder)
    const kept = known.get(name)
    known.delete(name)
    if (kept && kept[1] === stamp) add(index, kept[0], kept[2])
    else {
      // Read at once: handed to other threads, a few small files cost six times as much.
      const id = ChatIdSchema.safeParse(name).data
      const session = id && sessionInNow(folder)
      if (session === NOT_HERE_YET) later.push(folder)
      else if (id && session) {
        add(index, id, session)
        if (stamp !== undefined) read.push([id, stamp, session])
      } else withoutSession.push(name)
    }
    if (performance.now() < pause) continue
    await (performance.now() < opensAt ? new Promise(setImmediate) : wait(REST_MS))
    if (index !== current) return
    pause = performance.now() + READING_MS
  }
  const folders = withoutSession.map((name) => path.join(root, name))
  skipped = folders
  if (folders.length) {
    host.logger.warn(`Skipping chat folders with no session: ${withoutSession.join(', ')}`)
    setTimeout(() => {
      for (const folder of folders) readWhenHere(index, folder)
    }, SKIPPED_WAIT_MS).unref()
  }
  keepSessions(read, Array.from(known.keys()))
  for (const folder of later) readWhenHere(index, folder)
}

/** The folders of chats that this account may not read, once every chat was looked for. */
export async function closedChatFolders(): Promise<string[]> {
  await reading
  return skipped.filter(isClosed)
}

/** Whether a chat's folder is there and this account may not read it. */
export function isClosed(folder: string): boolean {
  try {
    accessSync(folder, constants.R_OK | constants.X_OK)
    return false
  } catch (error) {
    return codeOf(error) === 'EACCES'
  }
}

/** The index of the open workspace's chats folder. */
export function readChatIndex(): ChatIndex {
  const root = getWorkspaceConfig().chatsDir
  if (current?.root === root) return current
  if (indexing.unread === 'refuse') throw new Error(`The chat index of ${root} was asked for before loadChatIndex read it`)
  const index = emptyIndex(root)
  if (indexing.unread === 'empty') return index
  current = index
  for (const name of listDirs(root)) discover(index, name)
  return index
}

/** Takes in a chat that the index has not heard of, when its folder is there and names its session. */
function discover(known: ChatIndex, id: string): ChatId | undefined {
  // Ids come from agents and windows too: none is looked for on the disk that could lead out of the folder.
  const chatId = ChatIdSchema.safeParse(id).data
  if (!chatId || withheld.has(chatId)) return undefined
  const folder = path.join(known.root, chatId)
  if (!isFolder(folder)) return undefined
  const session = sessionInNow(folder)
  if (session === NOT_HERE_YET) readWhenHere(known, folder)
  if (!session || session === NOT_HERE_YET) return undefined
  add(known, chatId, session)
  return chatId
}

/** The chat's id while the chat exists; one that appeared unnoticed is found too. */
export function resolveChat(id: string): ChatId | undefined {
  const index = readChatIndex()
  const known = id as ChatId
  return index.chats.has(known) ? known : discover(index, id)
}

/** The session that the chat is. */
export function sessionOfChat(chatId: ChatId): SessionId | undefined {
  const index = readChatIndex()
  if (index.unread.has(chatId)) discover(index, chatId)
  return index.chats.get(chatId)
}

/** The chat whose own session this is, among those found; nothing for a task's. */
export function chatOfSession(sessionId: SessionId): ChatId | undefined {
  return readChatIndex().sessions.get(sessionId)
}

/** The chats found so far. */
export function listChatIds(): ChatId[] {
  return Array.from(readChatIndex().chats.keys())
}

export async function listAllChatIds(): Promise<ChatId[]> {
  await allChatsFound()
  return listChatIds()
}

/** Takes in a chat that was just made. */
export function addChat(chatId: ChatId, sessionId: SessionId): void {
  add(readChatIndex(), chatId, sessionId)
}

/** Takes a chat out whose folder is gone, or whose making failed. */
export function forgetChat(chatId: ChatId): void {
  const index = readChatIndex()
  const session = index.chats.get(chatId)
  index.unread.delete(chatId)
  index.chats.delete(chatId)
  if (!session || index.sessions.get(session) !== chatId) return
  index.sessions.delete(session)
  // Somebody may have copied the chat's folder: then another chat is the same session.
  for (const [other, own] of index.chats) if (own === session) index.sessions.set(session, other)
}

/** From now on these chats are passed over, and no others. */
export function withholdChats(ids: Iterable<string>): void {
  withheld = new Set(ids)
}

/** A chat's record folder. */
export const folderOf = (chatId: ChatId) => path.join(readChatIndex().root, ChatIdSchema.parse(chatId))

const waiting = new Set<string>()
let reads: Promise<void> = Promise.resolve()

/**
 * Reads a folder once its files have come down. One at a time: a download holds one of the few threads
 * that the process reads files with.
 */
export function readWhenHere(known: ChatIndex, folder: string): void {
  if (waiting.has(folder)) return
  waiting.add(folder)
  reads = reads.then(async () => {
    try {
      const id = ChatIdSchema.safeParse(path.basename(folder)).data
      const session = id && (await chatSessionIn(folder))
      if (!id || !session || known !== current || known.chats.has(id)) return
      add(known, id, session)
      recordChanged(id, 'session')
    } catch (error) {
      host.logger.warn(`Could not read the chat folder ${folder}`, error)
    } finally {
      waiting.delete(folder)
    }
  })
}

const emptyIndex = (root: string): ChatIndex => ({ root, chats: new Map(), sessions: new Map(), unread: new Set() })

function add({ chats, sessions }: ChatIndex, chatId: ChatId, session: SessionId) {
  chats.set(chatId, session)
  sessions.set(session, chatId)
}

function isFolder(folder: string) {
  try {
    return lstatSync(folder).isDirectory()
  } catch {
    return false
  }
}
