import { closeSync, constants, fsyncSync, openSync } from 'node:fs'
import { lstat, mkdir, open, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { codeOf, NO_FOLLOW } from './own-file.ts'

const underWay = new Map<string, Promise<void>>()

/**
 * Writes a file whose content never changes once it is in place, and answers when it is safe on the
 * disk. With anything at its path already, nothing is written.
 */
export function writeOnce(target: string, bytes: Uint8Array): Promise<void> {
  // One output can hold the same bytes twice; both wait for the one write.
  const running = underWay.get(target)
  if (running) return running
  const write = writeNow(target, bytes).finally(() => underWay.delete(target))
  underWay.set(target, write)
  return write
}

async function writeNow(target: string, bytes: Uint8Array) {
  if (await isThere(target)) return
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
    await rename(temporary, target)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
  await syncDirectory(folder)
}

async function isThere(target: string) {
  try {
    await lstat(target)
    return true
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return false
    throw error
  }
}

/** What a file system answers that has no way to flush a folder. */
const CANNOT_FLUSH = new Set(['EINVAL', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS', 'EISDIR', 'EBADF', 'EPERM'])

/** Makes the names in a folder survive a power loss. */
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

/** The same at once, for stores that write without waiting. */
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
