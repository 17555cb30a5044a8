import { constants } from 'node:fs'
import { access, chmod, copyFile, lstat, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { temporaryBeside } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { thisDevice, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { currentHash, hashOfFile, keepVersion, type KeptVersion } from './keep-version.ts'
import { readerOfChat } from './read-by-rules.ts'
import { trimVersions, VERSIONS_FOLDER, versionsFoldersIn } from './trim-versions.ts'
import { keptOf, saveOnLastReply, versionRecords, type VersionRecord } from './version-records.ts'

/** Why a file was not restored, in words for the person. */
export class RestoreRefusal extends Error {
  override name = 'RestoreRefusal'
}

const UNKNOWN = 'That is not a version this chat kept of the file.'
const LINK = "That file is now a link, so it can't be restored."
const NO_COPY = 'There’s no way to keep a copy of that file as it is now, so it wasn’t restored.'
const BUSY = 'That file is open in another app, so it wasn’t restored. Close it there and try again.'
const READ_ONLY = 'That file is read-only, so it wasn’t restored.'
const CLOSED = 'That file can’t be changed right now, so it wasn’t restored.'
const OWNER_WRITES = 0o200

/** The refusal for a write that failed, where the person can do something about it. */
export async function refusalFor(error: unknown, file: string): Promise<RestoreRefusal | undefined> {
  const code = codeOf(error)
  if (code === 'EBUSY') return new RestoreRefusal(BUSY)
  if (code !== 'EPERM' && code !== 'EACCES') return undefined
  const stats = await stat(file).catch(() => undefined)
  return new RestoreRefusal(stats && !(stats.mode & OWNER_WRITES) ? READ_ONLY : CLOSED)
}

type Restore = { chatId: ChatId; copy: string; file: string }
export type Restored = {
  /** In milliseconds, so that the new contents show at once. */
  modifiedAt: number
  /** The copy of what was replaced: restoring that undoes this. */
  replaced?: string
}

/** Puts a kept version back over its file. What the file held is kept first, and a write that fails leaves it as it was. */
export const restoreFileVersion = (restore: Restore): Promise<Restored> => inTurn(`restore ${restore.file}`, () => restoreNow(restore))

async function restoreNow({ chatId, copy, file }: Restore): Promise<Restored> {
  const records = await versionRecords(chatId)
  const version = records.find((record) => record.device === thisDevice() && record.file === file && record.copy === copy)
  if (!version) throw new RestoreRefusal(UNKNOWN)
  const before = await lstat(file).catch(() => undefined)
  if (before?.isSymbolicLink()) throw new RestoreRefusal(LINK)
  if (before) await refuseUnwritable(file)

  const folder = path.join(workDir(chatId), VERSIONS_FOLDER)
  const known = keptOf(records, file, folder)
  const read = await readerOfChat({ chatId })
  const replaced = before && (await keepVersion({ file, folder, read: () => read(file), ...known }))
  if (before && !replaced?.copy) throw new RestoreRefusal(NO_COPY)
  const isNew = replaced?.copy !== undefined && !known.kept.some((each) => each.copy === replaced.copy)
  try {
    await putOver(file, copy, replaced)
  } catch (error) {
    // While the file holds what it held, nobody needs the copy that was made of it for this.
    if (isNew && replaced?.copy && (await currentHash(file)) === replaced.hash) await rm(replaced.copy, { force: true })
    throw (await refusalFor(error, file)) ?? error
  }
  const { mtimeMs } = await stat(file)
  const kept = isNew && replaced ? [...known.kept, replaced] : known.kept
  const restored = await keepVersion({ file, folder, fresh: true, ...known, kept })
  const entryOf = (each: KeptVersion) => ({ ...each, hostPath: file, path: path.basename(file) })
  await saveOnLastReply(chatId, [
    ...(isNew && replaced ? [{ entry: entryOf(replaced), kind: 'before-restore' as const }] : []),
    ...(restored ? [{ entry: { ...entryOf(restored), from: version.number }, kind: 'restored' as const }] : []),
  ])
  await trimVersions(versionsFoldersIn(workDir(chatId)))
  return { modifiedAt: mtimeMs, ...(replaced?.copy && { replaced: replaced.copy }) }
}

/** Before anything is kept. */
async function refuseUnwritable(file: string): Promise<void> {
  try {
    await access(file, constants.W_OK)
  } catch (error) {
    throw (await refusalFor(error, file)) ?? error
  }
}

/** Beside it first: on a full disk the file stays. What was written into it since its copy was kept is not gone over unseen. */
async function putOver(file: string, copy: string, replaced: KeptVersion | undefined): Promise<void> {
  const temporary = temporaryBeside(file, 'restore-')
  try {
    await copyFile(copy, temporary, constants.COPYFILE_FICLONE)
    const stats = await stat(file).catch(() => undefined)
    if (replaced && (await currentHash(file)) !== replaced.hash) throw new RestoreRefusal(CLOSED)
    if (stats) {
      await chmod(temporary, stats.mode & 0o7777)
    }
    await rename(temporary, file)
  } finally {
    await rm(temporary, { force: true })
  }
}

export type UndoableReply = {
  messageId: MessageId
  back: { copy: string; file: string }[]
  /** The names of files that stay as they are. */
  stay: string[]
}

/** The replies whose changes can be taken back on this computer, the oldest first. */
export async function undoableReplies(chatId: ChatId): Promise<UndoableReply[]> {
  const records = (await versionRecords(chatId)).filter(({ device }) => device === thisDevice())
  const hashes = new Map<string, Promise<string | undefined>>()
  const hashNow = (file: string) => {
    const known = hashes.get(file) ?? currentHash(file)
    hashes.set(file, known)
    return known
  }
  const replies = Map.groupBy(
    records.filter(({ kind }) => kind === 'original' || kind === 'reply'),
    ({ messageId }) => messageId,
  )
  const undoable = await Promise.all(
    Array.from(replies, async ([messageId, own]) => {
      const files = [...new Set(own.map(({ file }) => file))]
      const decided = await Promise.all(files.map(async (file) => ({ file, copy: await copyToGoBackTo(file, own, hashNow) })))
      return {
        messageId,
        back: decided.flatMap(({ copy, file }) => (copy === undefined ? [] : [{ copy, file }])),
        stay: decided.flatMap(({ copy, file }) => (copy === undefined ? [path.basename(file)] : [])),
      }
    }),
  )
  return undoable.filter(({ back }) => back.length > 0)
}

/** What the turn itself kept of the file, while the file is still as the turn left it. */
async function copyToGoBackTo(
  file: string,
  own: readonly VersionRecord[],
  hashNow: (file: string) => Promise<string | undefined>,
): Promise<string | undefined> {
  const original = own.find((record) => record.kind === 'original' && record.file === file)
  if (!original?.copy) return undefined
  const left = original.left === undefined ? own.findLast((record) => record.kind === 'reply' && record.file === file)?.hash : original.left
  const current = (await hashNow(file)) ?? null
  if (current === original.hash || current !== (left ?? null)) return undefined
  const isIntact = (await hashOfFile(original.copy).catch(() => undefined)) === original.hash
  return isIntact ? original.copy : undefined
}

/** Takes back what a reply changed. Each file can be put forward again from its versions. */
export async function undoReplyFiles({ chatId, messageId }: { chatId: ChatId; messageId: MessageId }): Promise<{ restored: string[] }> {
  const reply = (await undoableReplies(chatId)).find((each) => each.messageId === messageId)
  const restored: string[] = []
  for (const { copy, file } of reply?.back ?? []) {
    await restoreFileVersion({ chatId, copy, file })
    restored.push(path.basename(file))
  }
  return { restored }
}
