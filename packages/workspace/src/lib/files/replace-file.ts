import { closeSync, constants, fsyncSync, openSync, renameSync, rmSync, writeFileSync, type Stats } from 'node:fs'
import { open, rename, rm, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { codeOf, NO_FOLLOW } from './own-file.ts'

// Replacing a file whole: whoever reads it, at any moment and after any crash, finds the old one or the new one. When it fails, the
// old one still stands and nothing new lies beside it.

type ReplaceOptions = {
  /** The name under which the new file is written, in the same folder. */
  temporary?: string
  /** A file whose permissions the new one takes over, and its owner and group where they are given. */
  like?: Pick<Stats, 'mode'> & Partial<Pick<Stats, 'gid' | 'uid'>>
  /** Unflushed, the file could be empty after a power loss. Only for what is written again soon, or where speed counts more. */
  flush?: boolean
  /** Asked in the very moment in which the new file takes its place. Where it says no, the old one stays. */
  mayReplace?: () => boolean
}

type SyncOptions = Omit<ReplaceOptions, 'like' | 'mayReplace'> & { mode?: number; setAside?: string }

/** Sync services pass over names that begin like this. */
export const temporaryBeside = (file: string, kind = ''): string =>
  path.join(path.dirname(file), `.~${path.basename(file)}.${process.pid}.${kind}tmp`)

/** What an earlier try left is written over. A link there would lead the text into a file of somebody's choice. */
const WRITE_ANEW = constants.O_WRONLY | constants.O_CREAT | constants.O_TRUNC | NO_FOLLOW

/** Answers whether the file was replaced. */
export async function replaceFile(file: string, content: string | Uint8Array, options: ReplaceOptions = {}): Promise<boolean> {
  const { flush = true, like, mayReplace, temporary = temporaryBeside(file) } = options
  try {
    // Nobody else may read a private file's new text in the meantime.
    const handle = await open(temporary, WRITE_ANEW, like && 0o600)
    try {
      await handle.writeFile(content)
      if (like) await makeLike(handle, like)
      if (flush) await handle.sync()
    } finally {
      await handle.close()
    }
    const isReplaced = await renameOver(temporary, file, mayReplace)
    if (!isReplaced) await rm(temporary, { force: true })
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
    // Only some accounts may give files away; then it is the account's own. The group still has it, or others would lose their file.
    const keepGroup = () => handle.chown(own.uid, gid)
    await handle
      .chown(uid, gid)
      .catch(keepGroup)
      .catch(() => {})
  }
  await handle.chmod(mode & 0o7777)
}

/** The same at once, for starts and quits. With `setAside`, the old file goes on under that name. */
export function replaceFileSync(file: string, content: string, options: SyncOptions = {}): void {
  const { flush = true, mode, setAside, temporary = temporaryBeside(file) } = options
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

async function renameOver(from: string, to: string, mayReplace?: () => boolean): Promise<boolean> {
  for (let tries = 1; ; tries++) {
    try {
      if (!mayReplace) await rename(from, to)
      else if (!mayReplace()) return false
      // Another program could write between the answer and a rename that waits for its turn.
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
