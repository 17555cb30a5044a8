import { accessSync, closeSync, constants, fsyncSync, openSync, renameSync, rmSync, writeFileSync, type Stats } from 'node:fs'
import { link, lstat, open, rename, rm, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { copyAttributes } from './attributes.ts'
import { copyToNewFile, giveTime } from './copy-file.ts'
import { isDiskFull } from './disk-refusal.ts'
import { openPlace, pathOfHeld, placeBeside, type HeldPath, type Place } from './held-folder.ts'
import type { JudgedFile } from './judged-file.ts'
import { codeOf, NO_FOLLOW } from './own-file.ts'
import { MAX_RESERVED_BYTES, withReserve, withReserveSync } from './reserve.ts'

// Replaces files as a whole. Readers find either the old or the new file, at any moment and after any crash. If replacing fails, the old
// file remains, with no leftovers beside it.

export type ReplaceOptions = {
  /** Where to write the new file first. Must be in the same folder. */
  temporary?: string
  /** The old file. The new one gets its permissions and attributes, and the owner and group if given. */
  like?: Pick<Stats, 'mode'> & Partial<Pick<Stats, 'gid' | 'uid'>>
  /** When the new content was written, in milliseconds. Otherwise that is now, or the time of the copied file. */
  written?: number | undefined
  /**
   * Without flushing, the file may be empty after a power loss, and it gets no room that is kept back for a full disk. Only turn this off
   * for files that are rewritten soon, or where speed matters more.
   */
  flush?: boolean
  /** Called just before the new file takes the old one's place. If it returns false, the old file stays. */
  mayReplace?: () => boolean
  /** Gives the new file the old one's place, instead of `renameOver`. What it leaves at `temporary` is deleted. */
  put?: (temporary: string) => Promise<boolean>
}

type SyncOptions = Omit<ReplaceOptions, 'like' | 'mayReplace' | 'put' | 'written'> & { mode?: number; setAside?: string }

/** Sync services ignore names that begin like this. */
export const temporaryFileFor = (file: string, kind = ''): string =>
  path.join(path.dirname(file), `.~${path.basename(file)}.${process.pid}.${kind}tmp`)

/** Overwrites leftovers of an earlier attempt. Refuses links, which could direct the text to any other file. */
const WRITE_ANEW = constants.O_WRONLY | constants.O_CREAT | constants.O_TRUNC | NO_FOLLOW

const isUrgent = (content: string | Uint8Array, { flush = true }: ReplaceOptions | SyncOptions) =>
  flush && content.length <= MAX_RESERVED_BYTES

/** Returns whether the file was replaced. Small files can be replaced even on a full disk. */
export const replaceFile = (file: Place, content: string | Uint8Array, options?: ReplaceOptions): Promise<boolean> =>
  replaceOwnFile(file.at, content, options)

/** Like `replaceFile`, for the app's own data: no agent can write there, so a path is enough. */
export function replaceOwnFile(file: string, content: string | Uint8Array, options: ReplaceOptions = {}): Promise<boolean> {
  const make: Make = {
    // Nobody else may read a private file's new content before its permissions are set.
    open: (temporary) => open(temporary, WRITE_ANEW, options.like && 0o600),
    write: (handle) => handle.writeFile(content),
  }
  const replace = () => replaceNow(file, make, options)
  return isUrgent(content, options) ? withReserve(file, replace) : replace()
}

/**
 * Replaces a file by a copy of another one, however large that is. The copy also gets its time. If there is no room for it, both files share
 * their content: whoever then writes into one changes the other.
 */
export async function replaceByCopy(file: Place, copied: JudgedFile, options: ReplaceOptions = {}): Promise<boolean> {
  const openCopy = async (temporary: string) => {
    await rm(temporary, { force: true })
    const place = placeBeside(file, path.basename(temporary))
    await copyToNewFile(copied, place, { keepTime: true }).catch(async (error: unknown) => {
      if (!isDiskFull(error)) throw error
      await link(copied.real, temporary)
      // A link can only be made by name, which may be another file's by now.
      const { dev, ino } = await lstat(temporary)
      if (dev !== copied.stats.dev || ino !== copied.stats.ino) throw error
    })
    // Windows flushes only what is open for writing. Elsewhere, a read-only copy will do.
    return openPlace(place, constants.O_RDWR).catch(() => openPlace(place, constants.O_RDONLY))
  }
  return replaceNow(file.at, { open: openCopy }, options)
}

type Make = { open: (temporary: string) => Promise<FileHandle>; write?: (handle: FileHandle) => Promise<void> }

async function replaceNow(file: string, make: Make, options: ReplaceOptions): Promise<boolean> {
  const { flush = true, like, mayReplace, put, temporary = temporaryFileFor(file), written } = options
  try {
    const handle = await make.open(temporary)
    try {
      await make.write?.(handle)
      if (like) {
        copyAttributes(file, temporary)
        await makeLike(handle, like)
      }
      if (written !== undefined) giveTime(pathOfHeld(handle.fd, temporary), written)
      if (flush) await handle.sync()
    } finally {
      await handle.close()
    }
    const isReplaced = await (put ? put(temporary) : renameOver(temporary, file, mayReplace))
    if (put || !isReplaced) await rm(temporary, { force: true })
    return isReplaced
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}

async function makeLike(handle: FileHandle, { mode, ...owner }: NonNullable<ReplaceOptions['like']>) {
  const own = await handle.stat()
  const { gid = own.gid, uid = own.uid } = owner
  if (own.uid !== uid || own.gid !== gid) {
    // Only some accounts may change a file's owner. If that fails, at least keep the group, so that its members don't lose access.
    const keepGroup = () => handle.chown(own.uid, gid)
    await handle
      .chown(uid, gid)
      .catch(keepGroup)
      .catch(() => {})
  }
  await handle.chmod(mode & 0o7777)
}

/** Like `replaceFile`, but synchronous. */
export const replaceFileSync = (file: HeldPath, content: string | Uint8Array, options?: SyncOptions): void =>
  replaceOwnFileSync(file, content, options)

/** Like `replaceOwnFile`, but synchronous, for startup and quitting. `setAside` is a name under which to keep the old file. */
export function replaceOwnFileSync(file: string, content: string | Uint8Array, options: SyncOptions = {}): void {
  const replace = () => replaceNowSync(file, content, options)
  if (isUrgent(content, options)) withReserveSync(file, replace)
  else replace()
}

/** Replaces a file by its copy if it has become read-only, for example because it comes from a backup. */
export function replaceReadOnlySync(file: string, read: () => Uint8Array): void {
  try {
    accessSync(file, constants.W_OK)
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') replaceOwnFileSync(file, read())
  }
}

function replaceNowSync(file: string, content: string | Uint8Array, options: SyncOptions) {
  const { flush = true, mode, setAside, temporary = temporaryFileFor(file) } = options
  try {
    const descriptor = openSync(temporary, WRITE_ANEW, mode)
    try {
      writeFileSync(descriptor, content)
      if (flush) fsyncSync(descriptor)
    } finally {
      closeSync(descriptor)
    }
    if (setAside) renameOverSync(file, setAside)
    renameOverSync(temporary, file)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

const HELD_OPEN = new Set(['EPERM', 'EACCES', 'EBUSY'])
const RENAME_TRIES = 10
const RENAME_PAUSE_MS = 50

/** Windows refuses to replace a file for as long as another program (a virus scanner, say) holds it open. */
const isHeldOpen = (error: unknown, tries: number) =>
  process.platform === 'win32' && tries < RENAME_TRIES && HELD_OPEN.has(codeOf(error) ?? '')

/** Returns whether `mayReplace` agreed. */
export async function renameOver(from: string, to: string, mayReplace?: () => boolean): Promise<boolean> {
  for (let tries = 1; ; tries++) {
    try {
      if (!mayReplace) await rename(from, to)
      else if (!mayReplace()) return false
      // Synchronous, so that no other program can write after `mayReplace` has agreed.
      else renameSync(from, to)
      return true
    } catch (error) {
      if (!isHeldOpen(error, tries)) throw error
      await pause(RENAME_PAUSE_MS)
    }
  }
}

function renameOverSync(from: string, to: string) {
  for (let tries = 1; ; tries++) {
    try {
      return renameSync(from, to)
    } catch (error) {
      if (!isHeldOpen(error, tries)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, RENAME_PAUSE_MS)
    }
  }
}
