import { accessSync, constants, lstatSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { codeOf } from '../files/own-file.ts'
import { host } from '../host.ts'
import { ChatIdSchema, type ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'
import { folderStamp, keepSessions, keptSessions, takeStamps, type KeptSession } from './kept-sessions.ts'
import { ARRIVING_MS, dirsIn, listDirs, NOT_HERE_YET, sessionIn, sessionInNow } from './own-session.ts'
import { recordChanged } from './record-changes.ts'

/** Maps each chat to its own session and back, so that lookups don't need the disk. */
type ChatIndex = {
  /** The chats folder that this index covers. */
  root: string
  chats: Map<ChatId, SessionId>
  sessions: Map<SessionId, ChatId>
  /** Folders that haven't been read yet, by name. */
  unread: Set<string>
}

let current: ChatIndex | undefined
let reading: Promise<void> = Promise.resolve()
let withheld: ReadonlySet<string> = new Set()
/** Folders in which no session was found. */
let skipped: readonly string[] = []

/**
 * What happens if somebody looks up a chat before `loadChatIndex` has run. `refuse`: throw. `read`: read the folder right then, for
 * programs that look up a chat and exit. `empty`: behave as if there were no chats.
 */
export const indexing: { unread: 'refuse' | 'read' | 'empty' } = { unread: 'refuse' }

/** How long folders are read before other work gets a turn. */
const READING_MS = 4
/** The first window waits for the workspace to open, which takes at most this long, however many chats there are. */
const OPEN_AFTER_MS = 40
/** How long to pause after that, so that the starting window gets most of the processor time. */
const REST_MS = 8
/** Folders without a session are read again after this time, because another program may have locked a file. */
const SKIPPED_WAIT_MS = 30_000

/**
 * Starts to read the index of a chats folder, and resolves when the workspace can open. Await this before anything looks for a chat. From
 * then on, every chat can be found by its id. Code that needs all chats must await `allChatsFound`.
 */
export async function loadChatIndex(root: string = getWorkspaceConfig().chatsDir): Promise<void> {
  const index = emptyIndex(root)
  // A chat's id begins with the day on which it was made, so this finds the newest first.
  for (const name of (await dirsIn(root)).toSorted().toReversed()) if (!withheld.has(name)) index.unread.add(name)
  current = index
  reading = readFolders(index)
  await withinTimeout(reading, OPEN_AFTER_MS)
}

/** Resolves once every chat is in the index. */
export const allChatsFound = (): Promise<void> => reading
export const hasFoundAllChats = (): boolean => !readChatIndex().unread.size

async function readFolders(index: ChatIndex) {
  const { root, unread } = index
  const known = keptSessions()
  const stamps = takeStamps(root)
  const read: KeptSession[] = []
  const later: string[] = []
  const withoutSession: string[] = []
  const opensAt = performance.now() + OPEN_AFTER_MS
  let pause = performance.now() + READING_MS
  for (const name of unread) {
    unread.delete(name)
    const folder = `${root}${path.sep}${name}`
    // Take the stamp before reading, so that the next start notices changes made in between.
    const stamp = stamps.get(name) ?? folderStamp(folder)
    const kept = known.get(name)
    known.delete(name)
    if (kept && kept[1] === stamp) add(index, kept[0], kept[2])
    else {
      // Synchronous, because a few small files take six times as long when handed to other threads.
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

/** The chat folders that this account isn't allowed to read. Resolves after all folders have been tried. */
export async function closedChatFolders(): Promise<string[]> {
  await reading
  return skipped.filter(isClosed)
}

/** Whether a chat's folder exists but this account isn't allowed to read it. */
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

/** Adds a chat that isn't in the index yet, if its folder exists and has a session. */
function discover(known: ChatIndex, id: string): ChatId | undefined {
  // Ids also come from agents and windows. Refuse those that would lead out of the chats folder.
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

/** Checks that a chat exists and returns its id. Also finds chats that aren't in the index yet. */
export function resolveChat(id: string): ChatId | undefined {
  const index = readChatIndex()
  const known = id as ChatId
  return index.chats.has(known) ? known : discover(index, id)
}

export function sessionOfChat(chatId: ChatId): SessionId | undefined {
  const index = readChatIndex()
  if (index.unread.has(chatId)) discover(index, chatId)
  return index.chats.get(chatId)
}

/** The chat with this session as its own, among those found so far. Nothing for the session of a task. */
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

export function addChat(chatId: ChatId, sessionId: SessionId): void {
  add(readChatIndex(), chatId, sessionId)
}

/** Removes a chat from the index because its folder is gone or couldn't be made. */
export function forgetChat(chatId: ChatId): void {
  const index = readChatIndex()
  const session = index.chats.get(chatId)
  index.unread.delete(chatId)
  index.chats.delete(chatId)
  if (!session || index.sessions.get(session) !== chatId) return
  index.sessions.delete(session)
  // If the chat's folder has been copied, another chat has the same session.
  for (const [other, own] of index.chats) if (own === session) index.sessions.set(session, other)
}

/** Hides these chats, and only these, from the index. */
export function withholdChats(ids: Iterable<string>): void {
  withheld = new Set(ids)
}

/** Whether an upgrade holds this chat back. */
export const isWithheld = (name: string) => withheld.has(name)

/** The folder with a chat's records. */
export const folderOf = (chatId: ChatId) => path.join(readChatIndex().root, ChatIdSchema.parse(chatId))

const waiting = new Set<string>()
let reads: Promise<void> = Promise.resolve()

/**
 * Reads a chat's folder once its files are here. One folder at a time, because each download occupies one of the few threads with which the
 * process reads files.
 */
export function readWhenHere(known: ChatIndex, folder: string): void {
  if (waiting.has(folder)) return
  waiting.add(folder)
  reads = reads.then(async () => {
    let isAwaited = false
    try {
      const id = ChatIdSchema.safeParse(path.basename(folder)).data
      const session = id && (await sessionIn(folder, 'wait'))
      isAwaited = session === NOT_HERE_YET && known === current
      if (!id || !session || session === NOT_HERE_YET || known !== current || known.chats.has(id)) return
      add(known, id, session)
      recordChanged(id, 'session')
    } catch (error) {
      host.logger.warn(`Could not read the chat folder ${folder}`, error)
    } finally {
      const isOver = () => waiting.delete(folder)
      if (isAwaited) setTimeout(() => isOver() && readWhenHere(known, folder), ARRIVING_MS).unref()
      else isOver()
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
