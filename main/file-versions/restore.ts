import { constants, existsSync, statSync } from 'node:fs'
import { access, lstat, mkdir, rm, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { comparedPath } from '@tesselwick/shared/host-path-within.ts'
import { atPlace, atPlaceWithin, placeBeside, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { openFileAt } from '@tesselwick/workspace/lib/files/judged-file.ts'
import { isDiskFull } from '@tesselwick/workspace/lib/files/disk-refusal.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { readWhole } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { replaceByCopy, replaceFile, temporaryFileFor } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { thisDevice, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { fileVersionOf } from '../../src/shared/app-files.ts'
import { availableFilename } from '../base/files/available-filename.ts'
import { captureFor } from '../base/capture-exception.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { keepingTrack } from '../base/files/identity.ts'
import { currentHash, keepVersion, MAX_COPIED_BYTES, readCopy, type Copy, type KeptVersion } from './keep-version.ts'
import type { OwnVersion } from './noted-versions.ts'
import { readerOfChat, accessOfChat } from './read-by-rules.ts'
import { removeCopy, trimVersions, VERSIONS_FOLDER, versionsFoldersIn } from './trim-versions.ts'
import { keptOf, saveOnLastReply, versionRecords, type VersionRecord } from './version-records.ts'

/** Why a file was not restored, in words for the person. */
export class RestoreRefusal extends Error {
  override name = 'RestoreRefusal'
}

const UNKNOWN = 'That is not a version this chat kept of the file.'
const LINK = "That file is now a link, so it can't be restored."
const CLOSED_TO_CHAT = 'This chat can’t change that file anymore, so it wasn’t restored.'
const NO_COPY = 'There’s no way to keep a copy of that file as it is now, so it wasn’t restored.'
const BUSY = 'That file is open in another app, so it wasn’t restored. Close it there and try again.'
const READ_ONLY = 'That file is read-only, so it wasn’t restored.'
const FULL = 'The disk is full, so that file wasn’t restored.'
export const CLOSED = 'That file can’t be changed right now, so it wasn’t restored.'
const OWNER_WRITES = 0o200

/** The refusal to show for a failed write, if the person can do something about it. */
export async function refusalFor(error: unknown, file: string): Promise<RestoreRefusal | undefined> {
  const code = codeOf(error)
  if (code === 'EBUSY') return new RestoreRefusal(BUSY)
  if (isDiskFull(error)) return new RestoreRefusal(FULL)
  if (code !== 'EPERM' && code !== 'EACCES') return undefined
  const stats = await stat(file).catch(() => undefined)
  return new RestoreRefusal(stats && !(stats.mode & OWNER_WRITES) ? READ_ONLY : CLOSED)
}

type Version = { copy: string; file: string }
type Restore = Version & { chatId: ChatId }
type Restored = {
  /** With these, a window shows the new contents at once. */
  facts: FileFacts
  /** The copy of what was replaced. Restoring that copy undoes this. */
  replaced?: string
}

/** Puts a kept version back over its file. The current content is kept first, and if anything fails the file stays as it was. */
export const restoreFileVersion = ({ chatId, ...version }: Restore): Promise<Restored> =>
  inTurn(`restore ${chatId}`, async () => {
    const chat = await openChat(chatId)
    const put = await putBack(chat, versionOf(chat, version))
    await writeDown(chat, [put])
    await trimVersions(versionsFoldersIn(workDir(chatId)))
    return { facts: put.facts, ...(put.replaced?.copy && { replaced: put.replaced.copy }) }
  })

/** What restoring needs to know of the chat, read once for many files. */
export type OpenChat = {
  chatId: ChatId
  mayRead: Awaited<ReturnType<typeof accessOfChat>>
  mayWrite: Awaited<ReturnType<typeof accessOfChat>>
  read: Awaited<ReturnType<typeof readerOfChat>>
  records: readonly VersionRecord[]
}
export const openChat = async (chatId: ChatId): Promise<OpenChat> => ({
  chatId,
  mayRead: await accessOfChat({ chatId }, 'read'),
  mayWrite: await accessOfChat({ chatId }, 'write'),
  read: await readerOfChat({ chatId }),
  records: await versionRecords(chatId),
})

/** `real` is where this computer noted that the chat changed the file. */
type Placed = Pick<VersionRecord, 'file' | 'real'>

/** A restored file that isn't recorded yet. */
/** What the watch of the file reports. */
type FileFacts = { modifiedAt: number; version: string }
type PutBack = Placed & Replaced & { facts: FileFacts; restored: OwnVersion[] }

/** What the file held before it was restored. */
type Replaced = {
  replaced?: KeptVersion | undefined
  isNew: boolean
  /** Content that the chat may not read. A copy of it went to the trash. */
  trashed?: Uint8Array | undefined
}

/**
 * Works on a file at its real path, in a folder held open, so that an agent can't swap the folder meanwhile. The chat must have changed the
 * file there, even if the folder was closed to it since, or be allowed to write there now.
 */
export const atFile = <Answer>(
  { mayWrite }: OpenChat,
  { file, real }: Placed,
  work: (at: string, place: Place) => Promise<Answer>,
): Promise<Answer> => {
  const judge = (place: string) => {
    const isNoted = real !== undefined && comparedPath(place, process.platform) === comparedPath(real, process.platform)
    if (!isNoted && !mayWrite(place)) throw new RestoreRefusal(place === path.resolve(file) ? CLOSED_TO_CHAT : LINK)
  }
  return atPlace(file, { follow: false, judge }, (place) => work(place.at, place))
}

/** Makes the folder of a file again if it is gone. */
export async function makeFolder(chat: OpenChat, { file, real }: Placed): Promise<void> {
  const around = { file: path.dirname(file), real: real && path.dirname(real) }
  if (existsSync(around.file)) return
  await makeFolder(chat, around)
  await atFile(chat, around, (at) => mkdir(at, { recursive: true }))
}

/** The recorded version that this copy belongs to. */
function versionOf({ records }: OpenChat, { copy, file }: Version): VersionRecord {
  const versions = records.filter((record) => record.device === thisDevice() && record.file === file && record.copy === copy)
  const version = versions.find(({ real }) => real !== undefined) ?? versions[0]
  if (!version) throw new RestoreRefusal(UNKNOWN)
  return version
}

type KeptAs = Placed & Pick<OwnVersion, 'copy' | 'hash' | 'number'>

/** With `isOverLink`, a link in the file's place was put there by the chat, and goes to the trash. */
export async function putBack(chat: OpenChat, version: KeptAs & { isOverLink?: boolean }): Promise<PutBack> {
  await makeFolder(chat, version)
  return atFile(chat, version, async (at, place) => {
    if (version.isOverLink && (await lstat(at).catch(() => undefined))?.isSymbolicLink()) await getWorkspaceConfig().trashItem?.(place)
    return putBackAt(place, chat, version)
  })
}

async function putBackAt(place: Place, { chatId, mayRead, read, records }: OpenChat, version: KeptAs): Promise<PutBack> {
  const { at } = place
  const { copy = '', file, real } = version
  const before = await lstat(at).catch(() => undefined)
  if (before?.isSymbolicLink()) throw new RestoreRefusal(LINK)
  if (before) await refuseUnwritable(at)

  const folder = path.join(workDir(chatId), VERSIONS_FOLDER)
  const known = keptOf(records, file, folder)
  let replaced: KeptVersion | undefined
  let trashed: Uint8Array | undefined
  let isNew = false
  let isPut = false
  try {
    const readNow = () => read(file).catch(() => readIfKnown(at, records, file))
    const isLarge = before !== undefined && before.size > MAX_COPIED_BYTES
    const mayKeep = isLarge && (mayRead(path.resolve(file)) || (await isKnown(at, records, file)))
    // What is on the disk is about to be replaced, so it can become the copy.
    const held = mayKeep ? ({ file: at, isSpare: true } as const) : undefined
    replaced = before && (await keepVersion({ file, folder, held, read: readNow, ...known }))
    if (before && !replaced) trashed = await trashCopy(place, file)
    else if (before && !replaced?.copy) throw new RestoreRefusal(NO_COPY)
    isNew = replaced?.copy !== undefined && !known.kept.some((each) => each.copy === replaced?.copy)
    await putOver(place, { copy, hash: version.hash }, replaced)
    isPut = true
    const { ctimeMs, mtimeMs, size } = await stat(at)
    const facts = { modifiedAt: mtimeMs, version: fileVersionOf({ changedAt: ctimeMs, modifiedAt: mtimeMs, size }) }
    const kept = isNew && replaced ? [...known.kept, replaced] : known.kept
    const restored = await keepVersion({ file, folder, fresh: true, read: () => readWhole(at, Infinity), ...known, kept })
    const entry = restored && { ...entryOf({ file, real }, restored), from: version.number }
    return { file, real, isNew, facts, replaced, restored: entry ? [entry] : [], trashed }
  } catch (error) {
    if (isPut) await takeBack(place, { isNew, replaced, trashed })
    else await dropUnneeded(at, { isNew, replaced })
    throw (await refusalFor(error, at)) ?? error
  }
}

/**
 * Reads a file whose folder may have been closed to the chat since. Allowed only if the chat already knows the content: it found the file
 * like this, or left it so.
 */
async function readIfKnown(at: string, records: readonly VersionRecord[], file: string): Promise<Uint8Array> {
  if (!(await isKnown(at, records, file))) throw new Error('Only the person knows it')
  return readWhole(at, Infinity)
}

async function isKnown(at: string, records: readonly VersionRecord[], file: string): Promise<boolean> {
  const now = await currentHash(at)
  return records.some((record) => record.file === file && [record.hash, record.left].includes(now))
}

/**
 * If the person edited a file after its folder was closed to the chat, the edits must not end up among the chat's copies. A copy goes to
 * the trash instead, where the person can find it.
 */
async function trashCopy(place: Place, file: string): Promise<Uint8Array> {
  const { at } = place
  const { trashItem } = getWorkspaceConfig()
  if (!trashItem) throw new RestoreRefusal(NO_COPY)
  const bytes = await readWhole(at, Infinity)
  const name = await availableFilename(path.dirname(at), path.basename(file))
  const copy = placeBeside(place, name)
  try {
    await writeFile(copy.at, bytes)
    await trashItem(copy)
  } catch (error) {
    await rm(copy.at, { force: true })
    throw error
  }
  return bytes
}

const entryOf = ({ file, real }: Placed, version: KeptVersion): OwnVersion => ({
  ...version,
  hostPath: file,
  path: path.basename(file),
  ...(real !== undefined && { real }),
})

/**
 * Records restored files. Without a record nobody could find the way back to what they held, so if recording fails, the files are put back
 * as they were.
 */
export async function writeDown(chat: OpenChat, put: readonly PutBack[]): Promise<void> {
  try {
    await saveOnLastReply(chat.chatId, [
      { files: put.flatMap((each) => (each.isNew && each.replaced ? [entryOf(each, each.replaced)] : [])), kind: 'before-restore' },
      { files: put.flatMap(({ restored }) => restored), kind: 'restored' },
    ])
  } catch (error) {
    for (const each of put) await atFile(chat, each, (_at, place) => takeBack(place, each))
    throw (await refusalFor(error, put[0]?.file ?? '')) ?? error
  }
}

/** Puts back what the file held. If even that fails, the copy of it stays. */
async function takeBack(place: Place, { isNew, replaced, trashed }: Replaced): Promise<void> {
  const { at } = place
  if (trashed) await replaceFile(place, trashed, { like: await stat(at) }).catch(captureFor('file-versions'))
  else if (replaced?.copy) await putOver(place, { copy: replaced.copy, hash: replaced.hash }).catch(captureFor('file-versions'))
  else await rm(at, { force: true })
  await dropUnneeded(at, { isNew, replaced })
}

/** Removes the copy made for this restore if the file still holds the same content. */
async function dropUnneeded(at: string, { isNew, replaced }: Replaced): Promise<void> {
  if (isNew && replaced?.copy && (await currentHash(at)) === replaced.hash)
    await removeCopy(path.resolve(replaced.copy, '../../..'), replaced.copy)
}

/** Called before anything is kept. */
async function refuseUnwritable(file: string): Promise<void> {
  try {
    await access(file, constants.W_OK)
  } catch (error) {
    throw (await refusalFor(error, file)) ?? error
  }
}

/** With `expected`, refuses if the file was written since its copy was kept, so that no edit is lost. */
async function putOver(place: Place, version: Copy, expected?: KeptVersion): Promise<void> {
  const file = place.at
  const [before, { mode, size }] = await Promise.all([stat(file).catch(() => undefined), stat(version.copy)])
  const bytes = size > MAX_COPIED_BYTES ? undefined : await readCopy(version)
  if (!bytes && (await currentHash(version.copy)) !== version.hash) throw new RestoreRefusal(UNKNOWN)
  if (expected && (await currentHash(file)) !== expected.hash) throw new RestoreRefusal(CLOSED)
  // A file that was gone gets back the permissions that it had.
  const like = before ?? { mode }
  const mayReplace = () => statSync(file, { throwIfNoEntry: false })?.ctimeMs === before?.ctimeMs
  const options = { like, mayReplace, temporary: temporaryFileFor(file, 'restore-') }
  const isPut = await keepingTrack(file, () => (bytes ? replaceFile(place, bytes, options) : replaceByKept(place, version.copy, options)))
  if (!isPut) throw new RestoreRefusal(CLOSED)
}

const replaceByKept = (place: Place, copy: string, options: Parameters<typeof replaceByCopy>[2]) =>
  atPlaceWithin(path.resolve(copy, '../../../..'), copy, async (kept) => {
    await using copied = await openFileAt(kept)
    return await replaceByCopy(place, copied, options)
  })
