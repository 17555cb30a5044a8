import { accessSync, type BigIntStats, constants, existsSync, fstatSync, lstatSync, type Stats, statSync } from 'node:fs'
import { lstat, stat } from 'node:fs/promises'
import path from 'node:path'
import { comparedPath } from '@tesselwick/shared/host-path-within.ts'
import { mkdir, rmSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import {
  atPlace,
  atPlaceWithin,
  type HeldPath,
  openPlace,
  pathOfHeld,
  placeBeside,
  type Place,
} from '@tesselwick/workspace/lib/files/held-folder.ts'
import { type JudgedFile, openFileAt } from '@tesselwick/workspace/lib/files/judged-file.ts'
import { isDiskFull } from '@tesselwick/workspace/lib/files/disk-refusal.ts'
import { giveTime } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { codeOf, NO_FOLLOW } from '@tesselwick/workspace/lib/files/own-file.ts'
import { replaceFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { thisDevice, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { fileVersionOf } from '../../src/shared/app-files.ts'
import { availableFilename } from '../base/files/available-filename.ts'
import { captureFor } from '../base/capture-exception.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { replaceRead } from '../base/files/replace-read.ts'
import { openToWrite } from '../files/text/being-written.ts'
import { idIn, writtenIn } from '../shell/changes/originals.ts'
import { replaceContent } from '../shell/file-system/replace-content.ts'
import {
  currentHash,
  hashNow,
  hashOf,
  keepVersion,
  MAX_COPIED_BYTES,
  readCopy,
  statHash,
  type Copy,
  type KeptVersion,
} from './keep-version.ts'
import type { OwnVersion, Was } from './noted-versions.ts'
import { readerOfChat, accessOfChat } from './read-by-rules.ts'
import { removeCopy, trimVersions, VERSIONS_FOLDER, versionsFoldersIn } from './trim-versions.ts'
import { keptOf, saveOnLastReply, versionRecords, type VersionRecord } from './version-records.ts'

/** Why a file was not restored, in words for the person. */
export class RestoreRefusal extends Error {
  override name = 'RestoreRefusal'
}

const UNKNOWN = 'That is not a version this chat kept of the file.'
const CHANGED = 'Changed since.'
const LINK = "That file is now a link, so it can't be restored."
const CLOSED_TO_CHAT = 'This chat can’t change that file anymore, so it wasn’t restored.'
const NO_COPY = 'There’s no way to keep a copy of that file as it is now, so it wasn’t restored.'
export const BUSY = 'That file is open in another app, so it wasn’t restored. Close it there and try again.'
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
  /** With these, a window shows the new contents at once: they are what the watch of the file reports. */
  facts: { modifiedAt: number; version: string }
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
    const { ctimeMs: changedAt, mtimeMs: modifiedAt, size } = await stat(put.file)
    return {
      facts: { modifiedAt, version: fileVersionOf({ changedAt, modifiedAt, size }) },
      ...(put.replaced?.copy && { replaced: put.replaced.copy }),
    }
  })

/** What restoring needs to know of the chat, read once for many files. */
export type OpenChat = {
  chatId: ChatId
  /** Whether another program writes to a file, and would go on with the old one if it were replaced. */
  isInUse: Awaited<ReturnType<typeof openToWrite>>
  mayRead: Awaited<ReturnType<typeof accessOfChat>>
  mayWrite: Awaited<ReturnType<typeof accessOfChat>>
  read: Awaited<ReturnType<typeof readerOfChat>>
  records: readonly VersionRecord[]
}
export const openChat = async (chatId: ChatId): Promise<OpenChat> => ({
  chatId,
  isInUse: await openToWrite(),
  mayRead: await accessOfChat({ chatId }, 'read'),
  mayWrite: await accessOfChat({ chatId }, 'write'),
  read: await readerOfChat({ chatId }),
  records: await versionRecords(chatId),
})

/** `real` is where this computer noted that the chat changed the file. */
type Placed = Pick<VersionRecord, 'file' | 'real'>

/** A restored file that isn't recorded yet. */
type PutBack = Placed & Replaced & { restored: OwnVersion }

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
const atFile = <Answer>(
  { mayWrite }: OpenChat,
  { file, real }: Placed,
  work: (at: HeldPath, place: Place) => Promise<Answer>,
): Promise<Answer> => {
  const judge = (place: string) => {
    const isNoted = real !== undefined && comparedPath(place, process.platform) === comparedPath(real, process.platform)
    if (!isNoted && !mayWrite(place)) throw new RestoreRefusal(place === path.resolve(file) ? CLOSED_TO_CHAT : LINK)
  }
  return atPlace(file, { follow: false, judge }, (place) => work(place.at, place))
}

/** The same for a reply's undo, which knows that the chat has changed something there. */
export const atChanged = <Answer>(chat: OpenChat, file: string, work: (place: Place) => Promise<Answer>): Promise<Answer> =>
  atFile(chat, { file, real: file }, (_at, place) => work(place))

/** Makes the folder of a file again if it is gone. */
export async function makeFolder(chat: OpenChat, { file, real }: Placed): Promise<void> {
  const around = { file: path.dirname(file), real: real && path.dirname(real) }
  if (existsSync(around.file)) return
  await makeFolder(chat, around)
  await atFile(chat, around, (at) =>
    mkdir(at).catch((error: unknown) => {
      // Another file that comes back needs it too.
      if (codeOf(error) !== 'EEXIST') throw error
    }),
  )
}

/** The recorded version that this copy belongs to. */
function versionOf({ records }: OpenChat, { copy, file }: Version): VersionRecord {
  const versions = records.filter((record) => record.device === thisDevice() && record.file === file && record.copy === copy)
  const version = versions.find(({ real }) => real !== undefined) ?? versions[0]
  if (!version) throw new RestoreRefusal(UNKNOWN)
  return version
}

/** Without `flush`, a power loss can leave the file empty. The copy stays. `original`: what to read in place of the copy. */
type KeptAs = Placed &
  Pick<OwnVersion, 'copy' | 'hash' | 'number' | 'was'> & {
    flush?: boolean
    original?: string | undefined
    /** What was there when it was decided to put this back. If others have written there since, theirs stays. */
    seen?: BigIntStats | null
  }

/** With `isOverLink`, a link in the file's place was put there by the chat, and goes to the trash. */
export async function putBack(chat: OpenChat, version: KeptAs & { isOverLink?: boolean }): Promise<PutBack> {
  await makeFolder(chat, version)
  return atFile(chat, version, async (at, place) => {
    if (version.isOverLink && (await lstat(at).catch(() => undefined))?.isSymbolicLink()) await getWorkspaceConfig().trashItem?.(place)
    return putBackAt(place, chat, version)
  })
}

async function putBackAt(place: Place, chat: OpenChat, version: KeptAs, tries = 1): Promise<PutBack> {
  const { at } = place
  const { copy: listed, file, flush, hash, number, original, real, seen, was } = version
  const copy = original ?? listed ?? ''
  // The disk has just answered, and a reply can have thousands of files, so what is short is done at once.
  const before = lstatSync(at, { throwIfNoEntry: false })
  if (before?.isSymbolicLink()) throw new RestoreRefusal(LINK)
  if (seen !== undefined && !isStill(before, seen)) throw new RestoreRefusal(CHANGED)
  if (before) await refuseUnwritable(at)
  if (before && chat.isInUse(at)) throw new RestoreRefusal(BUSY)
  const replaced = before ? await setAside(place, chat, file, before) : { isNew: false }
  let isPut = false
  try {
    const isAsKept = (now: string) => (replaced.trashed ? hashOf(replaced.trashed) : replaced.replaced?.hash) === hashNow(now)
    isPut = await putOver(place, { copy, hash }, { before, flush, isAsKept, was })
    if (!isPut) {
      // Somebody else has saved the file since, so something else has to be kept.
      await dropCopy(replaced)
      if (tries === MOST_TRIES) throw new RestoreRefusal(CLOSED)
      return await putBackAt(place, chat, version, tries + 1)
    }
    const { size } = statSync(copy)
    const restored = {
      ...entryOf({ file, real }, { ...(listed !== undefined && { copy: listed }), hash, size }),
      ...(number !== undefined && { from: number }),
    }
    return { file, real, restored, ...replaced }
  } catch (error) {
    if (isPut) await undoRestore(place, replaced)
    else await dropUnneeded(at, replaced)
    throw (await refusalFor(error, at)) ?? error
  }
}

const isStill = (now: Stats | undefined, seen: BigIntStats | null) =>
  seen === null ? now === undefined : now !== undefined && now.size === Number(seen.size) && now.mtimeMs === writtenIn(seen)

/** How often to begin again if another program saves the file at the same moment. */
const MOST_TRIES = 20

/** Keeps what a file holds before it is replaced. The file itself becomes the copy where that is possible. */
async function setAside(place: Place, { chatId, mayRead, records }: OpenChat, file: string, { mode, nlink }: Stats): Promise<Replaced> {
  await using now = await openFileAt(place)
  // The person may have closed the folder to the chat since, and edited the file.
  if (!mayRead(place.real) && !(await isKnown(now.at, records, file))) return { isNew: false, trashed: await trashCopy(place, file, now) }
  const folder = path.join(workDir(chatId), VERSIONS_FOLDER)
  const known = keptOf(records, file)
  const replaced = await keepVersion({ file, folder, held: { file: now.at, ...(nlink === 1 && { spare: place.at }) }, mode, ...known })
  if (!replaced?.copy) throw new RestoreRefusal(NO_COPY)
  return { replaced, isNew: !known.kept.some(({ copy }) => copy === replaced.copy) }
}

/** Whether the chat knows the content, since it is one of its versions. */
async function isKnown(at: string, records: readonly VersionRecord[], file: string): Promise<boolean> {
  const marks = [await currentHash(at), statHash(await stat(at))]
  return records.some((record) => record.file === file && marks.includes(record.hash))
}

/**
 * If the person edited a file after its folder was closed to the chat, the edits must not end up among the chat's copies. A copy goes to
 * the trash instead, where the person can find it.
 */
async function trashCopy(place: Place, file: string, now: JudgedFile): Promise<Uint8Array> {
  const { trashItem } = getWorkspaceConfig()
  if (!trashItem) throw new RestoreRefusal(NO_COPY)
  const bytes = await now.handle.readFile()
  const name = await availableFilename(path.dirname(place.at), path.basename(file))
  const copy = placeBeside(place, name)
  try {
    await replaceFile(copy, bytes)
    await trashItem(copy)
  } catch (error) {
    rmSync(copy.at, { force: true })
    throw error
  }
  return bytes
}

const entryOf = ({ file, real }: Placed, version: Omit<KeptVersion, 'number'>): OwnVersion => ({
  ...version,
  hostPath: file,
  path: path.basename(file),
  ...(real !== undefined && { real }),
})

/** `undoes`: the reply whose undo has restored them. */
type Recorded = { isTold?: boolean; undoes?: string }

/**
 * Records restored files. Without a record nobody could find the way back to what they held, so if recording fails, the files are put back
 * as they were.
 */
export async function writeDown(chat: OpenChat, put: readonly PutBack[], { isTold = true, undoes }: Recorded = {}): Promise<void> {
  try {
    await saveOnLastReply(chat.chatId, isTold, [
      { files: put.flatMap((each) => (each.isNew && each.replaced ? [entryOf(each, each.replaced)] : [])), kind: 'before-restore' },
      { files: put.map(({ restored }) => restored), kind: 'restored', undoes },
    ])
  } catch (error) {
    for (const each of put) await atFile(chat, each, (_at, place) => undoRestore(place, each))
    throw (await refusalFor(error, put[0]?.file ?? '')) ?? error
  }
}

/** Puts back what the file held. If even that fails, the copy of it stays. */
async function undoRestore(place: Place, { isNew, replaced, trashed }: Replaced): Promise<void> {
  const { at } = place
  if (trashed) await replaceFile(place, trashed, { like: await stat(at) }).catch(captureFor('file-versions'))
  else if (replaced?.copy)
    await putOver(place, { copy: replaced.copy, hash: replaced.hash }, { before: await lstat(at) }).catch(captureFor('file-versions'))
  else rmSync(at, { force: true })
  await dropUnneeded(at, { isNew, replaced })
}

/** Removes the copy made for this restore if the file still holds the same content. */
async function dropUnneeded(at: string, { isNew, replaced }: Replaced): Promise<void> {
  if (isNew && replaced && (await currentHash(at)) === replaced.hash) await dropCopy({ isNew, replaced })
}

async function dropCopy({ isNew, replaced }: Replaced): Promise<void> {
  if (isNew && replaced?.copy) await removeCopy(path.resolve(replaced.copy, '../../..'), replaced.copy)
}

/** Called before anything is kept. */
async function refuseUnwritable(file: string): Promise<void> {
  try {
    accessSync(file, constants.W_OK)
  } catch (error) {
    throw (await refusalFor(error, file)) ?? error
  }
}

type Over = {
  before?: Stats | undefined
  flush?: boolean | undefined
  /** Whether a file still holds what was kept of it. */
  isAsKept?: (file: string) => boolean
  /** With this, the file also gets back its time, permissions, owner and group. */
  was?: Was | undefined
}

/** Returns false if somebody has written to the file since `before`, so that no edit is lost. */
async function putOver(place: Place, version: Copy, { before, flush = true, isAsKept = () => true, was }: Over): Promise<boolean> {
  const file = place.at
  const { mode, size } = statSync(version.copy)
  const bytes = size > MAX_COPIED_BYTES ? undefined : readCopy(version)
  if (!bytes && (await currentHash(version.copy)) !== version.hash) throw new RestoreRefusal(UNKNOWN)
  const isSame = (now: Stats | undefined) => now?.ino === before?.ino && now?.mtimeMs === before?.mtimeMs && now?.size === before?.size
  const isAsRead = (open: number) => {
    const now = fstatSync(open)
    const isRecent = Date.now() - now.mtimeMs < COARSE_TIME_MS
    return isSame(now) && (!isRecent || isAsKept(pathOfHeld(open, place.real)))
  }
  // A file that was gone gets back the permissions that it had. Its own name may be as long as names can be.
  const temporary = path.join(path.dirname(file), `.~${process.pid}-${++temporaries}.restore-tmp`)
  const [uid, gid] = was?.owner ?? []
  const like = was ? { mode: was.mode, ...(was.owner && { uid, gid }) } : (before ?? { mode })
  const mayReplace = () => isSame(lstatSync(file, { throwIfNoEntry: false }))
  const options = { flush, isAsRead, like, mayReplace, temporary, written: was?.written }
  // All names of a file lead to what it gets back.
  const linked = before && before.nlink > 1 ? lstatSync(file, { bigint: true, throwIfNoEntry: false }) : undefined
  if (bytes && before && was && linked && idIn(linked) === was.id) {
    await using handle = await openPlace(place, constants.O_RDWR | NO_FOLLOW)
    if (!isAsRead(handle.fd)) return false
    await replaceContent(handle, before.size, bytes)
    await handle.chmod(was.mode & 0o7777)
    if (was.written !== undefined) giveTime(pathOfHeld(handle.fd, place.real), was.written)
    return true
  }
  if (bytes) return replaceRead(place, bytes, options)
  return atPlaceWithin(path.resolve(version.copy, '../../../..'), version.copy, async (kept) => {
    await using copied = await openFileAt(kept)
    return await replaceRead(place, copied, options)
  })
}
let temporaries = 0
/** Disks note times this exactly at worst. Two saves within it can leave the same time. */
const COARSE_TIME_MS = 3000
