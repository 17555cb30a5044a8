import { lstatSync, mkdirSync, readdirSync, renameSync, rmSync, type Dirent } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { PRIVATE_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { syncDirectory } from '@tesselwick/workspace/lib/files/write-once.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { foldChatInFolder, recordNames } from '@tesselwick/workspace/lib/records/fold/fold-folder.ts'
import { readLog, readSettings } from '@tesselwick/workspace/lib/records/fold/read-lines.ts'
import { BLOBS_FOLDER_NAME, blobsDir, isBlobName } from '@tesselwick/workspace/lib/records/format/blobs.ts'
import { logFileName, parseRecordFileName } from '@tesselwick/workspace/lib/records/format/record-file-names.ts'
import { openSettingsFile } from '@tesselwick/workspace/lib/records/write/open-log.ts'
import { CHAT_DB_FILE_NAME, LEGACY_DB_FILE_NAME, LEGACY_TASK_DB_FILE_NAME } from '../old-names.ts'

// Handles the files in a chat's record folder while its old store is converted. Anything that takes microseconds is done synchronously,
// because passing it to other threads would take ten times as long, and there can be thousands of chats.

export const entriesIn = (folder: string): readonly Dirent[] => readdirSync(folder, { withFileTypes: true })

// Sync services ignore names that begin like this.
/** The folder in which records are written and checked. */
export const conversionFolderIn = (folder: string): string => path.join(folder, `.~convert-${process.pid}.tmp`)
/** The folder's name once its records have been checked and only have to be moved into place. */
export const checkedRecordsFolderIn = (folder: string): string => path.join(folder, `.~converted-${process.pid}.tmp`)
const SCRATCH = /^\.~convert-\d+\.tmp$/
const COMMITTED = /^\.~converted-\d+\.tmp$/
/** The original of a store that was copied to another disk and whose copy is in its place. */
const COPIED_STORE = /^\.~chat\.db.*\.moving\.gone$/

/** Finishes or removes an interrupted conversion. Returns whether it finished one. */
export async function recover(folder: string, entries: readonly Dirent[]): Promise<boolean> {
  let hasMoved = false
  for (const entry of entries) {
    const place = path.join(folder, entry.name)
    if (SCRATCH.test(entry.name) || COPIED_STORE.test(entry.name)) await rm(place, { recursive: true, force: true })
    else if (entry.isDirectory() && COMMITTED.test(entry.name)) {
      await moveIntoPlace(place, folder)
      hasMoved = true
    }
  }
  return hasMoved
}

export type StoreFile = { path: string; stamp: string | undefined }

/** Identifies a file's current version. Returns nothing if there is no file. */
export function fileStamp(file: string): string | undefined {
  const stats = lstatSync(file, { throwIfNoEntry: false })
  return stats && `${stats.ino}:${stats.size}:${stats.mtimeMs}`
}

/** Returns the files of a store: the database first, then SQLite's files beside it. Links don't count. */
export const storeFiles = (folder: string, entries: readonly Dirent[]): StoreFile[] =>
  entries
    .filter((entry) => entry.isFile() && entry.name.startsWith(CHAT_DB_FILE_NAME))
    .map(({ name }) => path.join(folder, name))
    .toSorted()
    .map((file) => ({ path: file, stamp: fileStamp(file) }))

/** Other places in which earlier builds kept a chat's store, and a sync service's placeholder for one that hasn't been downloaded yet. */
const OTHER_STORES = [
  `.${CHAT_DB_FILE_NAME}.icloud`,
  LEGACY_TASK_DB_FILE_NAME,
  LEGACY_DB_FILE_NAME,
  ...[CHAT_DB_FILE_NAME, LEGACY_TASK_DB_FILE_NAME, LEGACY_DB_FILE_NAME].map((name) => path.join(PRIVATE_FOLDER_NAME, name)),
]

/** Returns a store that isn't yet where the conversion reads it, if there is one. */
export const otherStoreIn = (folder: string): string | undefined =>
  OTHER_STORES.map((name) => path.join(folder, name)).find((place) => lstatSync(place, { throwIfNoEntry: false })?.isFile())

export type RecordsThere =
  | { kind: 'history' }
  /** `restating` lists this device's logs that contain only the start of their sessions. */
  | { kind: 'none'; restating: { file: string; session: SessionId }[] }

/** Returns what the record files beside a store contain. */
export async function recordsThere(folder: string, device: DeviceId, entries = entriesIn(folder)): Promise<RecordsThere> {
  const names = recordNames(entries)
  if (!names.length) return { kind: 'none', restating: [] }
  const { sessions } = await foldChatInFolder(folder)
  if (sessions.some(({ messages }) => messages.length)) return { kind: 'history' }
  const restating: { file: string; session: SessionId }[] = []
  for (const name of names) {
    const log = parseRecordFileName(name)
    if (log?.kind !== 'log' || log.device !== device || log.copy) continue
    const file = path.join(folder, name)
    const bytes = await readFile(file)
    const read = readLog(bytes)
    if (read.kind === 'read' && read.records.length === 1 && !read.skipped && read.cursor.offset === bytes.length)
      restating.push({ file, session: log.session })
  }
  return { kind: 'none', restating }
}

/**
 * Whether some of the chat's conversation exists only in its store. Such a chat would appear empty, and new messages in it would prevent
 * its conversion forever.
 */
export async function holdsDatabaseAlone(folder: string, device: DeviceId): Promise<boolean> {
  try {
    const entries = entriesIn(folder)
    if (entries.some(({ name }) => COMMITTED.test(name))) return true
    return (await recordsThere(folder, device, entries)).kind === 'none'
  } catch {
    // The store can't be read, so nobody knows what it contains.
    return true
  }
}

/** Returns the number for a device's next log of a session, given the existing file names. */
export function nextGeneration(names: readonly string[], session: SessionId, device: DeviceId): number {
  const generations = names.map((name) => {
    const file = parseRecordFileName(name)
    return file?.kind === 'log' && file.session === session && file.device === device ? file.generation : 0
  })
  return Math.max(0, ...generations) + 1
}

/**
 * Moves checked records into the chat's folder. If interrupted, it can simply be called again: it doesn't move anything twice, and never
 * overwrites anything.
 */
export async function moveIntoPlace(committed: string, folder: string): Promise<void> {
  const entries = entriesIn(committed)
  if (entries.some((entry) => entry.name === BLOBS_FOLDER_NAME && entry.isDirectory())) await moveBlobs(committed, folder)
  for (const name of recordNames(entries)) {
    const file = parseRecordFileName(name)
    const [source, target] = [path.join(committed, name), path.join(folder, name)]
    if (sizeOf(target) === undefined) renameSync(source, target)
    else if (file?.kind === 'settings') await addSettings(source, folder, file.device)
    else if (file && !(await isSameFile(source, target))) {
      const generation = nextGeneration(recordNames(entriesIn(folder)), file.session, file.device)
      renameSync(source, path.join(folder, logFileName(file.session, file.device, generation)))
    }
  }
  await syncDirectory(folder)
  rmSync(committed, { recursive: true, force: true })
}

async function moveBlobs(committed: string, folder: string) {
  const [from, to] = [blobsDir(committed), blobsDir(folder)]
  mkdirSync(to, { recursive: true })
  for (const name of readdirSync(from).filter(isBlobName)) {
    const [source, target] = [path.join(from, name), path.join(to, name)]
    // The file's name is the hash of its contents, so one with another size is incomplete.
    if (sizeOf(target) !== sizeOf(source)) renameSync(source, target)
  }
  await syncDirectory(to)
}

/** Adds settings to the existing settings file. For each setting, the newest value counts, in whatever order they were written. */
async function addSettings(source: string, folder: string, device: DeviceId) {
  const writer = await openSettingsFile(folder, device)
  try {
    for (const { record } of readSettings(await readFile(source)).records) {
      // The writer assigns new numbers, because a number that the file already has would be skipped.
      const { seq: _, ...setting } = record
      await writer.append(setting)
    }
    await writer.commit()
  } finally {
    await writer.close()
  }
}

const sizeOf = (place: string) => lstatSync(place, { throwIfNoEntry: false })?.size

const isSameFile = async (one: string, other: string) =>
  sizeOf(one) === sizeOf(other) && (await readFile(one)).equals(await readFile(other))

/** Returns how much a conversion has written. */
export function sizesIn(folder: string): { logBytes: number; blobs: number; blobBytes: number } {
  const entries = entriesIn(folder)
  const sum = (at: string, names: readonly string[]) => names.reduce((all, name) => all + (sizeOf(path.join(at, name)) ?? 0), 0)
  const blobs = entries.some(({ name }) => name === BLOBS_FOLDER_NAME) ? readdirSync(blobsDir(folder)).filter(isBlobName) : []
  return { logBytes: sum(folder, recordNames(entries)), blobs: blobs.length, blobBytes: sum(blobsDir(folder), blobs) }
}
