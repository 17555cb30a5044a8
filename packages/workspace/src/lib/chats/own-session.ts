import { closeSync, lstatSync, openSync, readdirSync, readFileSync, readSync, type Dirent, type Stats } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import { keptByNameOnly } from '../files/found-files.ts'
import { NO_FOLLOW, READ_FLAGS } from '../files/own-file.ts'
import { withHandle } from '../files/whole-lines.ts'
import { StoreId, type SessionId } from '../ids/store-id.ts'
import { logHeaderIn } from '../records/fold/read-lines.ts'
import { ownSessionAmong } from '../records/fold/own-session-among.ts'
import { HEADER_BYTES, type LogHeader } from '../records/format/record-schemas.ts'
import { parseRecordFileName } from '../records/format/record-file-names.ts'

/** The answer is in a file that a sync service has yet to bring, download or complete. */
export const NOT_HERE_YET = Symbol('not here yet')
type Found = SessionId | typeof NOT_HERE_YET | undefined

/**
 * Finds the chat's own session in its folder, as opposed to those of its tasks. If `evicted` is "pass", files that would have to be
 * downloaded aren't read.
 */
export async function sessionIn(chatFolder: string, evicted: 'pass' | 'wait'): Promise<Found> {
  const search = searchIn(chatFolder, await filesIn(chatFolder))
  let step = search.next()
  while (!step.done) step = search.next(await read(step.value, evicted))
  return step.value
}

/** Like `sessionIn`, but synchronous. Doesn't read files that would have to be downloaded. */
export function sessionInNow(chatFolder: string): Found {
  const search = searchIn(chatFolder, listFiles(chatFolder))
  let step = search.next()
  while (!step.done) step = search.next(readNow(step.value.file, step.value.bytes))
  return step.value
}

type Wanted = { file: string; bytes?: number }
type Text = string | typeof NOT_HERE_YET | undefined

/**
 * How long the rest of a log's first line may take to arrive. Sync services fill files within seconds, but after a power loss, the rest
 * never comes.
 */
export const ARRIVING_MS = 60_000

/** Requests one file after another until one names the session. */
function* searchIn(chatFolder: string, names: readonly string[]): Generator<Wanted, Found, Text> {
  const sessions = logsBySession(names)
  const read: Parameters<typeof ownSessionAmong>[0][number][] = []
  for (const [id, logs] of sessions) {
    let header: LogHeader | undefined
    let isMissingOne = false
    for (const log of logs) {
      const text = yield { file: path.join(chatFolder, log), bytes: HEADER_BYTES }
      if (text === NOT_HERE_YET) isMissingOne = true
      const found = typeof text === 'string' ? logHeaderIn(Buffer.from(text)) : undefined
      if (found?.id !== id) continue
      header = found
      break
    }
    if (header && !header.parent) return id
    if (!header && isMissingOne) return NOT_HERE_YET
    read.push({ id, header })
  }
  // If there are only tasks, the chat's own log is still to come.
  if (read.length) return ownSessionAmong(read) ?? NOT_HERE_YET
  // Chats from builds that didn't write logs yet.
  const text = yield { file: path.join(chatFolder, 'settings.json') }
  const named = text === NOT_HERE_YET ? text : sessionNamedIn(text)
  return named ?? (names.some(parseRecordFileName) ? NOT_HERE_YET : undefined)
}

/** Groups a chat's logs by session, the oldest session first. */
function logsBySession(names: readonly string[]): Map<SessionId, string[]> {
  const sessions = new Map<SessionId, string[]>()
  for (const name of names.toSorted()) {
    const file = parseRecordFileName(name)
    if (file?.kind !== 'log') continue
    const logs = sessions.get(file.session)
    if (logs) logs.push(name)
    else sessions.set(file.session, [name])
  }
  return sessions
}

/** The session that the `settings.json` of an earlier build names. */
function sessionNamedIn(text: string | undefined): SessionId | undefined {
  try {
    const settings: unknown = JSON.parse(text ?? '')
    const named = typeof settings === 'object' && settings !== null && 'chatSessionId' in settings ? settings.chatSessionId : undefined
    return StoreId.SessionSchema.safeParse(named).data
  } catch {
    // The file doesn't exist or isn't valid JSON.
    return undefined
  }
}

async function read({ file, bytes }: Wanted, evicted: 'pass' | 'wait'): Promise<Text> {
  try {
    if (evicted === 'pass' && keptByNameOnly(await lstat(file))) return NOT_HERE_YET
    return await withHandle(file, { ownFolder: path.dirname(file) }, async (handle) => {
      if (bytes === undefined) return handle.readFile('utf8')
      const { buffer, bytesRead } = await handle.read(Buffer.alloc(bytes), 0, bytes, 0)
      const text = buffer.toString('utf8', 0, bytesRead)
      return isArriving(text, await handle.stat()) ? NOT_HERE_YET : text
    })
  } catch {
    return undefined
  }
}

/** Reads a file synchronously, or only its first bytes. Returns nothing if it can't be read. */
export function readNow(file: string, bytes?: number): Text {
  try {
    const stats = lstatSync(file)
    if (!stats.isFile()) return undefined
    if (keptByNameOnly(stats)) return NOT_HERE_YET
    const descriptor = openSync(file, READ_FLAGS | NO_FOLLOW)
    try {
      if (bytes === undefined) return readFileSync(descriptor, 'utf8')
      const buffer = Buffer.alloc(bytes)
      const text = buffer.toString('utf8', 0, readSync(descriptor, buffer, 0, bytes, 0))
      return isArriving(text, stats) ? NOT_HERE_YET : text
    } finally {
      closeSync(descriptor)
    }
  } catch {
    return undefined
  }
}

/** Whether the first line of a log is still being written. Bytes that haven't arrived yet are missing or zero. */
function isArriving(text: string, { ctimeMs }: Pick<Stats, 'ctimeMs'>) {
  const end = text.indexOf('\n')
  const isWhole = end < 0 ? text.length >= HEADER_BYTES : !text.slice(0, end).includes('\0')
  return !isWhole && Date.now() - ctimeMs < ARRIVING_MS
}

const isFile = (entry: Dirent) => entry.isFile()
const isFolder = (entry: Dirent) => entry.isDirectory()

/** These list the names of a folder's files or subfolders, without links. Empty if the folder can't be read. */
const filesIn = (folder: string) => namesIn(folder, isFile)
export const dirsIn = (folder: string) => namesIn(folder, isFolder)
const listFiles = (folder: string) => namesInNow(folder, isFile)
export const listDirs = (folder: string) => namesInNow(folder, isFolder)

async function namesIn(folder: string, counts: (entry: Dirent) => boolean): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return entries.filter(counts).map(({ name }) => name)
}

function namesInNow(folder: string, counts: (entry: Dirent) => boolean): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter(counts)
      .map(({ name }) => name)
  } catch {
    return []
  }
}
