import { closeSync, constants, fsyncSync, openSync } from 'node:fs'
import { lstat, mkdir, open, readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { isThereForSure } from '@tesselwick/shared/processes/is-there.ts'
import { codeOf, NO_FOLLOW } from './own-file.ts'
import { renameOver } from './replace-file.ts'
import { MAX_RESERVED_BYTES, withReserve } from './reserve.ts'

const underWay = new Map<string, Promise<void>>()

/**
 * Writes a file that will never change. Resolves once it is safely on disk. Does nothing if the path is already taken, unless `repairs` is
 * set and the file there is damaged, so that it has other bytes or can't be read.
 */
export function writeOnce(target: string, bytes: Uint8Array, { repairs = false } = {}): Promise<void> {
  // One output may contain the same bytes twice. Both callers then wait for the same write.
  const running = underWay.get(target)
  if (running) return running
  const start = async () => {
    const isDone = await (repairs ? holds(target, bytes) : isThereForSure(target))
    if (!isDone) await putInPlace(target, bytes)
  }
  const write = (bytes.length <= MAX_RESERVED_BYTES ? withReserve(target, start) : start()).finally(() => underWay.delete(target))
  underWay.set(target, write)
  return write
}

/** Writes a whole file beside its place and moves it there. Resolves once it is safely on disk. */
export async function putInPlace(target: string, bytes: Uint8Array): Promise<void> {
  const folder = path.dirname(target)
  const temporary = path.join(folder, `.~${path.basename(target)}.tmp`)
  await mkdir(folder, { recursive: true })
  try {
    const handle = await open(temporary, constants.O_WRONLY | constants.O_CREAT | constants.O_TRUNC | NO_FOLLOW)
    try {
      await handle.writeFile(bytes)
      await handle.sync()
    } finally {
      await handle.close()
    }
    await renameOver(temporary, target)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
  await syncDirectory(folder)
}

async function holds(target: string, bytes: Uint8Array) {
  try {
    const stats = await lstat(target)
    return stats.isFile() && stats.size === bytes.length && (await readFile(target)).equals(bytes)
  } catch {
    // The file is missing or can't be read.
    return false
  }
}

/** Error codes of file systems that can't flush folders. */
const CANNOT_FLUSH = new Set(['EINVAL', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS', 'EISDIR', 'EBADF', 'EPERM'])

/** Flushes a folder, so that new names in it survive a power loss. */
export async function syncDirectory(dir: string): Promise<void> {
  if (process.platform === 'win32') return
  const handle = await open(dir, 'r')
  try {
    await handle.sync()
  } catch (error) {
    if (!CANNOT_FLUSH.has(codeOf(error) ?? '')) throw error
  } finally {
    await handle.close()
  }
}

/** Like `syncDirectory`, but synchronous. */
export function syncDirectoryNow(dir: string): void {
  if (process.platform === 'win32') return
  const descriptor = openSync(dir, 'r')
  try {
    fsyncSync(descriptor)
  } catch (error) {
    if (!CANNOT_FLUSH.has(codeOf(error) ?? '')) throw error
  } finally {
    closeSync(descriptor)
  }
}
